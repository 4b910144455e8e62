/** What needs someone today, who should act, and the one thing to do about it. */
import { Check } from 'lucide';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { figureStrip } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { repaint } from '#pages/kit/redraw/repaint';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import { type Member, peopleListOf } from '#pages/people/members';
import { SERVICE_NAME } from '#shared/addresses';
import { sumBy } from '#shared/collections';
import { COMPANY_THREAD } from '#shared/company/thread';
import { plural, pluralWord } from '#shared/text';
import { card, cardHead } from '../blocks/pieces';
import { isArriving, NOT_KNOWN_YET } from '../frame/arrivals';
import { paidThisWeek } from '../rules/money';
import type { FleetCompany } from './company';
import { needRow } from './need-row';
import { type FleetRow, teamSummary } from './rows';
import { whoFrom } from './who';

/**
 * With 11 needs the card lists 8 and says that 3 more are in the companies' own tabs.
 */
const SHOWN = 8;

interface NeedsOptions {
  /**
   * Includes companies that are still arriving, which `nothingListed` relies on.
   */
  companies: readonly FleetCompany[];
  /** The name and the uid of the person who looks. */
  person: string | null;
  ownUid: string | null;
  signal: AbortSignal;
}

/** The people's names follow as soon as the companies have told them. */
export function needsCard(rows: readonly FleetRow[], options: NeedsOptions): HTMLElement {
  const title = 'Needs someone today';
  const element = card('fh-needs', title);
  // A company not yet asked has no entry and one that could not be read has null; `whoFrom` gets
  // null for both and falls back on general words.
  const members = new Map<number, readonly Member[] | null>();

  // Builds the whole card from `rows` and whatever `members` holds at that moment, so it can run
  // again at any time. Each row receives it as its way to cancel an assignment.
  function paintNeeds(): void {
    const more = rows.length - SHOWN;
    const lines = rows.slice(0, SHOWN).map((row, place) => {
      const who = whoFrom(row, members.get(row.mcId) ?? null, options.ownUid);
      return needRow(row, { who, place, person: options.person, repaint: paintNeeds });
    });
    repaint(
      element,
      cardHead(title, 'who should act, and the one thing to do'),
      rows.length > 0 ? el('ul', { class: 'fh-rows' }, lines) : nothingListed(options),
      more > 0 && el('p', { class: 'k-muted' }, `${more} more — each company’s own tab has them.`),
      rows.length > 0 &&
        el(
          'p',
          { class: 'hb-note' },
          `A reminder is a note on the company’s thread on ${SERVICE_NAME} — the person sees it in their app.`,
        ),
    );
  }

  async function readMembers(): Promise<void> {
    // Companies whose rows are all the viewer's own are not asked, since those rows need no one
    // looked up. Rows beyond the eight shown count here as well.
    const asked = options.companies.filter(({ mcId }) =>
      rows.some((row) => row.mcId === mcId && row.whoRole !== 'you'),
    );
    const reads = asked.map(async ({ mcId, companyUid }) => {
      // A failed call becomes null for its own company, so it cannot reject the joint wait below
      // and cost the others their names.
      const answer = companyUid ? await bridge.peopleCall('list', companyUid).catch(() => null) : null;
      members.set(mcId, answer?.ok ? peopleListOf(answer.data).members : null);
    });
    await Promise.all(reads);
    // A name that is being typed is worth more than those that have arrived.
    if (!options.signal.aborted && !element.querySelector('input')) paintNeeds();
  }

  // Painted before the members are asked for, so the needs can be read at once under general words
  // such as "The owner".
  paintNeeds();
  void readMembers();
  return element;
}

function nothingListed(options: NeedsOptions): HTMLElement {
  // While a company is still arriving, an empty list does not prove that nobody needs to act, so
  // the reassuring panel is held back.
  if (!options.companies.some(isArriving)) return nobody(options);
  return emptyState({ text: NOT_KNOWN_YET, compact: true });
}

function nobody({ companies }: NeedsOptions): HTMLElement {
  // Companies without `extra` are left out of the sums, though the note beside the payments still
  // counts them.
  const extras = companies.flatMap(({ extra }) => extra ?? []);
  const { count, sums } = paidThisWeek(extras);
  const paid = `${plural(count, 'payment')} · ${plural(companies.length, 'company', 'companies')}`;
  // Adds one number of the week over the companies: 3 filed in one and 4 in another give "7".
  const weekly = (countOf: (week: (typeof extras)[number]['week']) => number) =>
    String(sumBy(extras, ({ week }) => countOf(week)));
  return el(
    'div',
    { class: 'fh-nobody' },
    iconTile(Check, { tone: 'ok', size: 40 }),
    el('b', {}, 'Nobody needs to act today'),
    el(
      'p',
      { class: 'k-muted' },
      'Every bank answered, no payment waits for an owner, no budget is over and no certificate ends within 30 days.',
    ),
    figureStrip([
      { label: 'PAID THIS WEEK', value: sums ?? '—', note: paid },
      { label: 'FILED THIS WEEK', value: weekly(({ filed }) => filed), note: 'documents with their payment' },
      { label: 'DECIDED BY OWNERS', value: weekly(({ decided }) => decided), note: 'this week' },
    ]),
  );
}

/** Sends each company's people what it needs today, and says how many it reached. */
export async function sendSummary(rows: readonly FleetRow[], now: number): Promise<void> {
  // Five rows from two companies become two notes, each with that company's own items. The full
  // list is used, so needs that the card leaves out for lack of room are sent too.
  const companies = [...Map.groupBy(rows, ({ mcId }) => mcId)];
  const count = companies.length;
  const isSure = await confirmSheet({
    title: 'Send the team a summary?',
    message: `Each of ${count} ${pluralWord(count, 'company gets', 'companies get')} a note with its own items today — its people see it in Tolvik.`,
    confirmLabel: 'Send',
  });
  if (!isSure) return;
  let sent = 0;
  // One note after another; the next company is not tried until the last has answered.
  for (const [mcId, own] of companies) {
    const summary = teamSummary(own[0]?.company ?? '', own, now);
    // A refusal is turned into false, so one company that cannot be reached does not stop the
    // rest.
    const isSent = await bridge.notesAdd(mcId, COMPANY_THREAD, summary).then(
      () => true,
      () => false,
    );
    if (isSent) sent++;
  }
  // Success is announced only when the two counts agree; with 2 of 3 reached the toast is an error
  // that names both numbers.
  if (sent === count) toast(`Summary sent to ${plural(sent, 'company', 'companies')}`);
  else toast(`Sent to ${sent} of ${count} companies — try the others again`, { tone: 'error' });
}
