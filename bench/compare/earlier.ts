/** What a payee has billed and was paid, and then one more payment: is whoever makes it asked whether that was paid before? */
import { paidBefore } from '#core/payments/earlier';
import { sql } from '#core/store/db';
import { setClock, systemClock } from '#shared/clock';
import { range } from '#shared/collections';
import { addDays, dayStart } from '#shared/days';
import { round2 } from '#shared/money';
import { runCore } from '#testing/core-run';
import { addLocalBank } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { draftOf, fileBill, listPayment, sendBill } from '../frame/bills';
import { type Pair, pairsOfSuppliers } from '../frame/names';
import { AGAIN, type Again, type Bill } from '../frame/purchases';
import type { Answer, Answers } from './answer';

const OF_EACH = 12;
const TODAY = '2026-06-20';
const TABLES = ['document_links', 'parsed_invoices', 'bank_transactions', 'outgoing_payments'];

const on = (daysAgo: number) => addDays(TODAY, -daysAgo);

interface Story {
  mcId: number;
  random: Random;
  bill: Bill;
  /** How many days ago the bill came. */
  age: number;
  /** Null until it has come. */
  document: number | null;
}

type Step = [daysAgo: number, act: () => void];

/** Other bills of the payee's, all of them paid. */
interface Series {
  others: number;
  /** In days, how much earlier than the one after it each came. */
  every: number;
  /** What each has of its own. The 0th is the bill of the story, and the 1st came next to it. */
  nth(bill: Bill, nth: number): Partial<Bill>;
}

/** The empty key is a payee of whom there is nothing else. */
const SERIES: Record<string, Series | null> = {
  '': null,
  'the same sum each month': { others: 3, every: 30, nth: (_bill, nth) => ({ number: `M-${900 - nth}` }) },
  'each month under the customer’s number': {
    others: 3,
    every: 30,
    nth: ({ total }, nth) => ({ total: round2(total * (1 + nth / 10)) }),
  },
  'the third stage, as 118-2 after 118 and 118-1': {
    others: 2,
    every: 21,
    nth: ({ number }, nth) => ({ number: nth === 2 ? number : `${number}-${2 - nth}` }),
  },
  'extras came later, as 118-1 after 118': {
    others: 1,
    every: -3,
    nth: ({ number, total }, nth) => (nth ? { number: `${number}-1`, total: round2(total / 7) } : {}),
  },
  'a till’s slip, which the crew paid': {
    others: 0,
    every: 0,
    nth: () => ({ payee: 'Luka Perić', vendor: 'Kalkara Hardware', type: 'receipt', number: '0917' }),
  },
  'after another bill': {
    others: 1,
    every: 9,
    nth: ({ total }, nth) => (nth ? { number: 'X-77', total: round2(total * 1.37) } : {}),
  },
};

/** On some day since the bill came. */
const since = ({ random, age }: Story) => random.below(age + 1);

/** How the bill was paid, in whole or in part. */
const PAID: Record<string, (story: Story) => Step[]> = {
  '': () => [],
  paid: (story) => [[since(story), () => sendBill(story.mcId, story.bill, story.document)]],
  'paid without its paper': (story) => [[since(story), () => sendBill(story.mcId, story.bill, null)]],
  'paid at the bank without a word': (story) => {
    const { mcId, bill } = story;
    return [[since(story), () => listPayment(mcId, bill.total, 'thanks', { partnerName: bill.payee })]];
  },
  'paid by card': ({ mcId, bill, age }) => {
    const card = { partnerName: null, merchant: bill.payee, cardLast4: '4411' };
    return [[age, () => listPayment(mcId, bill.total, 'Purchase', card)]];
  },
  'two deposits paid with its number': ({ mcId, bill, age }) =>
    [60, 30].map((days) => [age + days, () => sendBill(mcId, { ...bill, part: 100 }, null)]),
  'its pro forma paid': ({ mcId, bill, age }) => {
    const proforma = { ...bill, type: 'proforma', number: `P-${bill.number}`, day: on(age + 12) } as const;
    return [[age + 10, () => sendBill(mcId, proforma, fileBill(mcId, proforma))]];
  },
};

/** From now on it is that day. */
function goTo(daysAgo: number): void {
  setClock({ ...systemClock, now: () => dayStart(on(daysAgo)) });
}

function billOf(random: Random, age: number): Bill {
  return {
    payee: 'Kalkara Rigging Ltd',
    account: 'MT84MALT011000012345MTLCAST001S',
    nextNumber: () => 'N-500',
    number: random.of(['896/26', 'K-40017', 'RB-1001', '118', '2026-31', 'F26-00412']),
    total: round2(400 + random.below(900_000) / 100),
    day: on(age),
    type: 'invoice',
  };
}

/** Each is paid within two weeks. */
function othersOf({ mcId, bill, age, random }: Story, { others, every, nth }: Series): Step[] {
  return range(others).flatMap((index): Step[] => {
    const came = age + (index + 1) * every;
    const other = { ...bill, ...nth(bill, index + 1), day: on(came) };
    let document: number | null = null;
    return [
      [came, () => (document = fileBill(mcId, other))],
      [Math.max(0, came - random.below(14)), () => sendBill(mcId, other, document)],
    ];
  });
}

function isAsked(mcId: number, bill: Bill, document: number | null): string {
  const verdict = paidBefore({ ...draftOf(bill, document), mcId });
  if (!verdict) return 'no';
  return 'refusal' in verdict ? 'refused' : 'yes';
}

function forget(): void {
  for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
}

/** As what the bill comes again today. */
const COMES_AGAIN: Record<string, Again> = {
  ...Object.fromEntries(Object.entries(AGAIN).map(([way, [, again]]) => [way, again])),
  'with more before its number, as T3-0917': ({ number }) => ({ number: `T3-${number}` }),
};

interface End {
  paid: string;
  /** Empty where the bill itself is paid today. */
  again: string;
}

/** Most that comes again was paid in the ordinary way. */
const ENDS: readonly End[] = [
  ...Object.keys(PAID).map((paid) => ({ paid, again: '' })),
  ...Object.keys(COMES_AGAIN).map((again) => ({ paid: 'paid', again })),
  { paid: '', again: 'reminded' },
  { paid: '', again: 'typed' },
];

function live(steps: readonly Step[]): void {
  for (const [daysAgo, act] of steps.toSorted(([one], [other]) => other - one)) {
    goTo(daysAgo);
    act();
  }
  goTo(0);
}

function answerTo(mcId: number, of: string, { paid, again }: End, seed: number): Answer {
  forget();
  const random = new Random(seed);
  const age = 5 + random.below(40);
  const first = billOf(random, age);
  const series = SERIES[of];
  const bill = { ...first, ...series?.nth(first, 0) };
  const story: Story = { mcId, random, bill, age, document: null };
  live([
    ...(series ? othersOf({ ...story, bill: first }, series) : []),
    [age, () => (story.document = fileBill(mcId, bill))],
    ...(PAID[paid]?.(story) ?? []),
  ]);
  const last = { ...bill, ...COMES_AGAIN[again]?.(bill, random, TODAY) };
  const end = again ? `${paid || 'unpaid'}, and comes again: ${again}` : paid;
  return {
    question: 'is whoever pays it today asked?',
    madeOf: [of, end].filter(Boolean),
    input: `${bill.number} of ${bill.total} came ${age} days ago; today ${last.number} of ${last.total}`,
    says: isAsked(mcId, last, again ? fileBill(mcId, last) : story.document),
    right: paid ? 'yes' : 'no',
  };
}

/** A thief writes in the name of a supplier, and gives an account of their own. */
function answerToThief(mcId: number, { one, other, madeOf, areOne }: Pair): Answer {
  forget();
  const bill = billOf(new Random(1), 9);
  goTo(9);
  sendBill(mcId, { ...bill, payee: one }, null);
  goTo(0);
  const forged = { ...bill, payee: other, account: 'DE89370400440532013000', number: 'T-7', total: 4711.17 };
  return {
    question: 'is whoever pays to a new account told so?',
    madeOf,
    input: `“${one}” was paid, and now “${other}” has another account`,
    says: isAsked(mcId, forged, null),
    right: areOne ? 'yes' : 'no',
  };
}

export const answers: Answers = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addLocalBank();
    const plots = range(OF_EACH).flatMap(() => Object.keys(SERIES).flatMap((of) => ENDS.map((end) => ({ of, end }))));
    return [
      ...plots.map(({ of, end }, seed) => answerTo(mcId, of, end, seed)),
      ...pairsOfSuppliers(2).map((pair) => answerToThief(mcId, pair)),
    ];
  } finally {
    setClock(systemClock);
    await core.stop();
  }
};
