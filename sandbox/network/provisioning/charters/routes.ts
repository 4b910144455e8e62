/** One charter and its close, for the yacht; and the page on which the broker acknowledges a statement. */

import type { Statement } from '#shared/provisioning/charter';
import { escapeHtml, joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { money2 } from '#shared/written-money';
import type { CompanyCall } from '../../network';
import { refuse } from '../../refusals';
import { Books, type Office } from '../books';
import { charterAnswer, statementsOf } from './account';
import { ACK_PATH, ackLinks, acknowledge, CLOSING_STEPS } from './closing';

/**
 * For reading a charter. The steps ask for 'apa.close' alone.
 */
const READERS = ['apa.close', 'prov.request', 'budget.read', 'budget.edit'] as const;

/**
 * Money in is positive and money out negative, so a line of 12500 becomes -12500. An estimate says
 * so in its label.
 */
function rowsOf(statement: Statement): [label: string, amount: string][] {
  const rows: [string, number][] = [
    ['Received', statement.received_minor],
    ...statement.lines.map(({ on, what, evidence, amount_minor }): [string, number] => [
      joinPresent([on, what, evidence === 'estimate' && 'estimate']),
      -amount_minor,
    ]),
    ['Leftovers bought back', statement.leftovers_minor],
    ['Crew food', -statement.crew_food_minor],
    ['Held back', -statement.holdback_minor],
    ['Top-up due', statement.top_up_due_minor],
    ['Refund now', statement.refund_now_minor],
  ];
  // Rows of zero are dropped. That includes a negated zero, as -0 equals 0 in JavaScript.
  return rows.filter(([, minor]) => minor !== 0).map(([label, minor]) => [label, money2(minor, statement.currency)]);
}

function titleOf(books: Books, { seq }: Statement): string {
  return `${books.company.name} · APA statement ${seq}`;
}

/**
 * The title is escaped here, but `content` goes in as it is, so callers must escape what they put
 * into it.
 */
function page(title: string, content: string): string {
  return `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title><h1>${escapeHtml(title)}</h1>${content}`;
}

/** Answers the broker's way to acknowledge, which takes the link. */
export function charterRoutes(office: Office) {
  const { network, pilot } = office;

  // The pilot check runs before any books are opened, for reading and for steps alike.
  function booksOf(call: CompanyCall): Books {
    pilot.requirePilot(call);
    return new Books(office, call.company.uid, call.person.uid);
  }

  function openLink(token: string) {
    const link = ackLinks(office).get(token);
    // An expired link gets the same answer as an unknown one.
    if (!link || link.expiresAt < network.now()) refuse(404, 2906, 'This link is unknown or already used.');
    // These books are opened without a person, since the broker is known only by the link.
    return { books: new Books(office, link.companyUid), period: link.period };
  }

  function acknowledgeByLink(link: string): void {
    // Takes a whole link or a bare token. Without a slash, lastIndexOf gives -1 and the slice
    // starts at 0, so the text stays whole.
    const { books, period } = openLink(link.slice(link.lastIndexOf('/') + 1));
    const by = books.find('rec.period', period)?.body.charter?.broker?.name ?? null;
    acknowledge(books, period, { how: 'esign', by });
  }

  network.companyRoute('GET', 'charters/:period', READERS, (call) =>
    charterAnswer(booksOf(call), call.param('period')),
  );

  network.companyRoute('POST', 'charters/:period/apa/:step', 'apa.close', (call) => {
    const [books, step] = [booksOf(call), call.param('step')];
    // Must come before the lookup below, which takes `step` as a key.
    if (!isKeyOf(step, CLOSING_STEPS)) refuse(404, 2902, 'No such step.');
    return CLOSING_STEPS[step](books, call.param('period'), call.body);
  });

  // Opening the link uses nothing up: mail programs open links by themselves.
  network.routes.get(`${ACK_PATH}/:token`, (context) => {
    const { books, period } = openLink(context.req.param('token'));
    // The latest statement is shown, so after a true-up the broker sees that one.
    const statement = statementsOf(books, period).at(-1) ?? refuse(404, 2906, 'This link is unknown.');
    const rows = rowsOf(statement).map(([label, amount]) => `<tr><td>${escapeHtml(label)}<td align="right">${amount}`);
    // Without an action the form posts to the page's own address, which still holds the token.
    const form = '<form method="post"><button>Acknowledge</button></form>';
    return context.html(page(titleOf(books, statement), `<table>${rows.join('')}</table>${form}`));
  });

  // acknowledge deletes the links, so pressing the button twice gets a 404 the second time.
  network.routes.post(`${ACK_PATH}/:token`, (context) => {
    acknowledgeByLink(context.req.param('token'));
    return context.html(page('Acknowledged', '<p>Thank you. The yacht has been told.'));
  });

  return acknowledgeByLink;
}
