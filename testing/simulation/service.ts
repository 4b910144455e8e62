/** What the network service holds of the company, in the form of the devices' facts. */
import { AURELIA } from '#testing/sync-log';
import { NEXT_YEAR, THIS_YEAR } from './belongings';
import { type Facts, gather } from './facts';
import type { Office } from './office';
import { reportFacts } from './shown';

/**
 * Pairs rather than an object, so two facts of the same name both reach `gather`.
 */
type Fact = readonly [name: string, value: unknown];

/** The kinds of facts that it holds as the devices do. */
export const SERVED = /^(budget|order|progress of order|receipt|stock move|card|address) /;

/**
 * Each name made here, as in `cardFacts`, begins with one of the words that `SERVED` matches.
 * Renaming a kind means changing both.
 */
function loggedFacts({ sandbox }: Office): Fact[] {
  const { budget, provisioning } = sandbox.network;
  const books = provisioning.of(AURELIA);
  // A company without a budget for the year yields no budget facts instead of failing.
  const lines = budget.findYear(AURELIA, NEXT_YEAR)?.lines ?? [];
  // An order goes by the text of its first line, and further lines are ignored. With a first line
  // "Rope", state "ordered" and 2000 received, the progress is "ordered 2000"; with nothing
  // received yet it is "ordered 0".
  const orders = books.all('prov.order').flatMap(({ body: { lines, est_minor, state } }): Fact[] => {
    const [line] = lines;
    return [
      [`order ${line?.text}`, est_minor],
      [`progress of order ${line?.text}`, `${state} ${line?.received_milli ?? 0}`],
    ];
  });
  return [
    ...lines.map(({ qzid, body }): Fact => [`budget ${qzid}`, body.annual_minor]),
    ...orders,
    ...books.all('prov.receipt').map(({ qzid, body }): Fact => [`receipt ${qzid}`, body.order]),
    ...books.all('prov.move').map(({ qzid, body }): Fact => [`stock move ${qzid}`, body.qty_milli]),
  ];
}

/**
 * An address has no value of its own to compare, so its presence is recorded as "held".
 */
function cardFacts({ sandbox }: Office): Fact[] {
  const { fields, lists } = sandbox.network.cards.of(AURELIA);
  return [
    ...['phone', 'website'].flatMap((field): Fact[] => {
      const value = fields[`contact.${field}`];
      // An empty field gives no fact, just like one that was never set.
      return value ? [[`card ${field}`, value]] : [];
    }),
    ...lists['addresses.list'].map(({ address }): Fact => [`address ${address}`, 'held']),
  ];
}

/**
 * Cash entries count only once posted, and a missing box gives none. Their names fall outside
 * `SERVED`.
 */
function cashFacts({ sandbox, cashBox }: Office): Fact[] {
  const box = sandbox.network.cashBook.boxesOf(AURELIA).find(({ head }) => head.id === cashBox);
  const posted = box?.moves.filter(({ state }) => state === 'posted') ?? [];
  return posted.map(({ what, amount_minor }) => [`cash ${what}`, amount_minor]);
}

export function factsOfService(office: Office): Facts {
  return gather([...loggedFacts(office), ...cardFacts(office), ...cashFacts(office)]);
}

/** How often each order was received, by the order's name. */
export function deliveriesToService({ sandbox }: Office): Map<string, number> {
  const books = sandbox.network.provisioning.of(AURELIA);
  const orders = books.all('prov.order');
  // The key is built as in `loggedFacts`, so counts and facts can be matched by name. Of two
  // orders with the same first line, the later one's count replaces the earlier.
  return new Map(orders.map(({ qzid, body }) => [`order ${body.lines[0]?.text}`, books.receiptsOf(qzid).length]));
}

/** The year's report, as the service works it out. */
export function reportOfService({ sandbox }: Office): Facts {
  return gather(reportFacts(sandbox.network.budget.reportOf(AURELIA, THIS_YEAR)?.totals));
}
