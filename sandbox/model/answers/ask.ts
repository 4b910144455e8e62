/** The assistant: picks a tool by a question's telling words, then words an answer from what the app sent back. */
import { randomToken } from '#sandbox/network/crypto';
import { money } from '#shared/ask-words';
import { dayParts, endOfMonth, makeDay } from '#shared/days';
import { capitalize, joinPresent, joinWords, plural } from '#shared/text';
import { type JsonRecord, parseJson, record, records, text } from '#shared/values';
import { MONTH_NAMES, shortDayText } from '#shared/written-days';
import { Blocks, type ModelAnswer, type Prompt } from '../prompt';

/**
 * Typed as plain strings, so that `indexOf` accepts whatever text the pattern captured.
 */
const MONTHS: readonly string[] = MONTH_NAMES;

interface Asked {
  question: string;
  today: string;
  /** The names that the facts list as top counterparties. */
  parties: string[];
  attached: JsonRecord | null;
}

/**
 * How one kind of question is answered. A plan with a `tool` needs a first turn to call it, and
 * `blocks` then words the result; a plan without one is answered at once and its `blocks` ignores
 * the argument.
 */
interface Plan {
  title: string;
  tool?: [name: string, input: JsonRecord];
  blocks(result: JsonRecord): JsonRecord[];
}

/**
 * `words` ends a sentence such as "You paid … last month", and an empty `query` sets no limit on
 * the dates.
 */
interface Period {
  words: string;
  query: { date_from?: string; date_to?: string };
}

const FOLLOW_UPS = ['What did we spend on fuel this year?', 'Which payments have no receipt?', 'Are we on budget?'];

/** "in May", "in May 2026" or "in 2026". */
const IN_PERIOD = new RegExp(`\\b[Ii]n (?:(${MONTH_NAMES.join('|')})(?: (20\\d\\d))?|(20\\d\\d))\\b`);

/**
 * `first` may be zero or negative: "last month" in January passes 0 and "last quarter" in February
 * passes -2. `makeDay` has to carry these into the year before.
 */
function months(words: string, year: number, first: number, count: number): Period {
  return {
    words,
    query: { date_from: makeDay(year, first, 1), date_to: endOfMonth(makeDay(year, first + count - 1, 1)) },
  };
}

function periodOf({ question, today }: Asked): Period {
  const { year, month } = dayParts(today);
  const [words, which, unit] = /\b(this|last) (month|quarter|year)\b/i.exec(question) ?? [];
  const back = which?.toLowerCase() === 'last' ? 1 : 0;
  if (words && unit === 'month') return months(words, year, month - back, 1);
  // Steps back to the first month of the quarter: for August, 8 - 1 = 7, and "last" takes off
  // three more, giving April.
  if (words && unit === 'quarter') return months(words, year, month - ((month - 1) % 3) - 3 * back, 3);
  if (words) return months(words, year - back, 1, 12);
  const [inPeriod, monthName, itsYear, wholeYear] = IN_PERIOD.exec(question) ?? [];
  if (!inPeriod) return { words: 'so far', query: {} };
  if (wholeYear) return months(`in ${wholeYear}`, Number(wholeYear), 1, 12);
  const named = MONTHS.indexOf(monthName ?? '') + 1;
  // A month without a year means its latest occurrence: in May 2026, "in March" is March 2026 and
  // "in November" is November 2025. A year in the question overrides this.
  const latest = named > month ? year - 1 : year;
  return months(`in ${joinPresent([monthName, itsYear], ' ')}`, Number(itsYear ?? latest), named, 1);
}

/** A sentence of which the part between asterisks is bold. */
function say(sentence: string): JsonRecord {
  // Only the piece at index 1 is bold, so a sentence can hold one bold part, and text without
  // asterisks stays a single plain part.
  return { type: 'text', parts: sentence.split('*').map((words, index) => ({ text: words, bold: index === 1 })) };
}

function amountOf(value: unknown, currency: unknown): string {
  return money(Number(value), text(currency));
}

/**
 * Names one amount for each currency and never adds them together. Currencies with nothing paid
 * out are left out.
 */
function paidOut(result: JsonRecord): string {
  const sums = records(result.totals).filter((total) => Number(total.out) > 0);
  return joinWords(sums.map((total) => amountOf(total.out, total.currency))) || 'nothing';
}

function spending(title: string, what: string, filter: JsonRecord, period: Period): Plan {
  // The tool call and the blocks share this query, so the total and the rows shown cover the same
  // payments as the sentence.
  const query = { ...filter, ...period.query, direction: 'out' };
  return {
    title,
    tool: ['search_transactions', query],
    blocks: (result) => [
      say(`You paid *${paidOut(result)}* ${what} ${period.words}.`),
      { type: 'total', label: `${title} · ${period.words}`, query },
      { type: 'txns', query },
    ],
  };
}

function attachment({ attached }: Asked): Plan | null {
  if (!attached) return null;
  const { type, supplier, total, currency, already_in_records, linked_to } = attached;
  const filed = already_in_records ? 'It is already in the records.' : 'It is not in the records yet.';
  const sentence = `This is ${supplier}’s ${text(type).replace('_', ' ')} for *${amountOf(total, currency)}*. ${filed}`;
  return { title: 'An attached document', blocks: () => [say(sentence), { type: 'txns', ids: linked_to }] };
}

function onePayment({ question }: Asked): Plan | null {
  // Reads the name and the figure out of a fixed wording: "About the payment to Acme on 3 May
  // (€1,250.00)" gives "Acme" and "1,250.00", which becomes 1250 once the commas are gone. Any
  // other wording leaves the question to the later planners.
  const [, name, figure = ''] = /^About the payment to (.+) on .+ \(\D*([\d,.]+)\)/.exec(question) ?? [];
  if (!name) return null;
  const amount = Number(figure.replaceAll(',', ''));
  return {
    title: 'About one payment',
    tool: ['search_transactions', { counterparty: name, min_amount: amount, max_amount: amount, limit: 1 }],
    blocks(result) {
      const [row] = records(result.rows);
      if (!row) return [say('I cannot find that payment in the records.')];
      const paid = `*${amountOf(row.amount, row.ccy)}* on ${shortDayText(text(row.date))}`;
      return [
        say(`It was ${paid}, under ${row.cat ?? 'no category'}. Its document: ${row.doc}.`),
        { type: 'txns', ids: [row.id] },
      ];
    },
  };
}

function whereItWent(asked: Asked): Plan | null {
  if (!/where did the money go/i.test(asked.question)) return null;
  const period = periodOf(asked);
  const query = { ...period.query, direction: 'out' };
  return {
    title: 'Where the money went',
    tool: ['aggregate', { ...query, group_by: ['category'] }],
    // Takes the first group as the largest, which relies on the tool sorting by money out. The
    // rows listed start at a quarter of that group's average payment: 8000 over 4 lines averages
    // 2000, so payments from 500 up are shown.
    blocks(result) {
      const [largest] = records(result.groups);
      if (!largest) return [say(`Nothing was paid ${period.words}.`)];
      return [
        say(`The most went to ${largest.category} ${period.words}: *${amountOf(largest.out, largest.currency)}*.`),
        { type: 'chart', title: `By category · ${period.words}`, group: 'category', query },
        { type: 'total', label: `Money out · ${period.words}`, query },
        { type: 'txns', query: { ...query, min_amount: Number(largest.out) / Number(largest.lines) / 4 } },
      ];
    },
  };
}

function withoutReceipt(asked: Asked): Plan | null {
  if (!/no (receipt|invoice|document)/i.test(asked.question)) return null;
  // Without a period in the question this has no dates, and so covers all the records.
  const query = { ...periodOf(asked).query, direction: 'out', document: 'missing' };
  return {
    title: 'Payments without a receipt',
    tool: ['search_transactions', query],
    blocks: (result) => [
      say(`I found *${plural(Number(result.matched), 'payment')}* without a document, for ${paidOut(result)}.`),
      { type: 'txns', query },
    ],
  };
}

function budget({ question }: Asked): Plan | null {
  if (!/budget/i.test(question)) return null;
  return {
    title: 'The budget so far',
    tool: ['budget_report', {}],
    blocks({ note, totals, currency, year }) {
      // A note takes the place of the figures and is passed on as the whole answer.
      if (note) return [say(text(note))];
      const figure = (name: string) => amountOf(record(totals)[name], currency);
      return [
        say(
          `You have spent *${figure('spent')}* of a budget of ${figure('budget')}. The year is heading for ${figure('projected_year')}.`,
        ),
        {
          type: 'total',
          label: `Spent · ${year}`,
          amount: record(totals).spent,
          currency,
          sub: `of ${figure('budget')}`,
        },
      ];
    },
  };
}

function vat(asked: Asked): Plan | null {
  if (!/\bVAT\b/i.test(asked.question)) return null;
  const named = periodOf(asked);
  // A return needs a period, so a question that names none is read again as if it said "this
  // quarter".
  const period = named.query.date_from ? named : periodOf({ ...asked, question: 'this quarter' });
  const dueWords = ({ country, currency, net_due }: JsonRecord) =>
    `${amountOf(net_due, currency)} ${Number(net_due) < 0 ? 'to come back' : 'to pay'} in ${country}`;
  return {
    title: 'VAT for the period',
    tool: ['vat_summary', period.query],
    blocks(result) {
      // Returns that come to zero are dropped, and if none remain the answer says "nothing due".
      const returns = records(result.returns).filter(({ net_due }) => Number(net_due) !== 0);
      const due = joinWords(returns.map(dueWords)) || 'nothing due';
      const claims = joinWords(
        records(result.refunds).map((claim) => `${amountOf(claim.vat, claim.currency)} in ${claim.country}`),
      );
      return [say(`${capitalize(period.words)} there is *${due}*.${claims && ` You can claim back ${claims}.`}`)];
    },
  };
}

function payroll({ question }: Asked): Plan | null {
  if (!/payroll|wages|salar/i.test(question)) return null;
  return {
    title: 'The latest payroll',
    tool: ['payroll_summary', {}],
    blocks(result) {
      // The first run with payslips is taken as the latest, so this depends on the tool listing
      // the newest first. Runs without payslips are passed over.
      const run = records(result.runs).find(({ payslips }) => Number(payslips) > 0);
      if (!run) return [say('There is no payroll run on file.')];
      const cost = amountOf(run.employer_cost, run.currency);
      return [say(`The run of ${run.period} costs *${cost}* for ${plural(Number(run.payslips), 'payslip')}.`)];
    },
  };
}

function fuel(asked: Asked): Plan | null {
  return /fuel/i.test(asked.question)
    ? spending('Fuel', 'for fuel', { category: 'Fuel & bunkering' }, periodOf(asked))
    : null;
}

function counterparty(asked: Asked): Plan | null {
  const question = asked.question.toLowerCase();
  // The first two words of a name are enough: "Acme Marine Supplies" is found by "acme marine",
  // while the query still uses the full name. If several fit, the one listed first in the facts
  // wins.
  const name = asked.parties.find((party) => question.includes(party.split(' ').slice(0, 2).join(' ').toLowerCase()));
  return name ? spending(name, `to ${name}`, { counterparty: name }, periodOf(asked)) : null;
}

/**
 * The order decides, as the first planner to return a plan wins. An attachment comes before
 * whatever the question says, and "Which fuel payments have no receipt?" is about receipts because
 * `withoutReceipt` stands before `fuel`.
 */
const PLANNERS = [attachment, onePayment, whereItWent, withoutReceipt, budget, vat, payroll, fuel, counterparty];
const CANNOT_TELL: Plan = { title: 'A question', blocks: () => [say('I cannot tell that from the records.')] };

function askedIn({ system, body }: Prompt): Asked {
  // The question is read from the first message, which is still there on the turn that brings the
  // tool's result. Both turns therefore see the same question.
  const opening = text(records(records(body.messages)[0]?.content)[0]?.text);
  const reading = /^ATTACHED DOCUMENT .*\n(.*)/m.exec(opening)?.[1];
  return {
    question: opening.split('QUESTION: ').at(-1) ?? '',
    today: /^TODAY: (.*)/m.exec(system)?.[1] ?? '',
    parties: [...system.matchAll(/^out\|([^|]+)\|/gm)].map(([, name = '']) => name),
    attached: reading ? record(parseJson(reading)) : null,
  };
}

/**
 * The final answer takes this form too, as a call of the tool named "answer".
 */
export function toolUse(name: string, input: JsonRecord): Blocks {
  return new Blocks([{ type: 'tool_use', id: `toolu_${randomToken()}`, name, input }], 'tool_use');
}

export const askAnswer: ModelAnswer = {
  name: 'ask',
  matches: ({ system }) => system.includes('\nFACTS\nCOMPANY: '),
  // Nothing is remembered between turns, so the plan is worked out anew each time and the planners
  // must depend on the prompt alone. The first turn calls the plan's tool; the next finds the
  // result in the last message and answers from it. If the tool failed, its error text becomes the
  // answer.
  answer(prompt) {
    const asked = askedIn(prompt);
    const plan = PLANNERS.map((planner) => planner(asked)).find(Boolean) ?? CANNOT_TELL;
    const sent = records(records(prompt.body.messages).at(-1)?.content).find(({ type }) => type === 'tool_result');
    if (plan.tool && !sent) return toolUse(...plan.tool);
    const result = record(parseJson(text(sent?.content)));
    return toolUse('answer', {
      title: plan.title,
      blocks: sent?.is_error ? [say(text(result.error))] : plan.blocks(result),
      follow_ups: FOLLOW_UPS.filter((followUp) => followUp !== asked.question),
    });
  },
};
