/** A slip from the crew's phone, and card payments of its sum: to which is it linked? */
import { planReceiptLink } from '#core/reconcile/receipt-match';
import { normalizeReceiptPayload } from '#core/reconcile/receipt-match/payload';
import type { BankTransaction } from '#shared/bank-records';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { stripAccents } from '#shared/text';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { Random } from '#testing/simulation/random';
import type { Answer, Answers } from './answer';

/**
 * Seeds for each combination. Beside each of the three entries of `BESIDE` come six tills and the
 * case without its own payment, so there are 3 × 7 × 60 = 1260 answers.
 */
const OF_EACH = 60;

const SHOPS = [
  'Konzum plus d.o.o.',
  'Ljekarna Krk',
  'Caffe Bar Mol',
  'Boulangerie Dubois & C. SARL',
  'Nowak Peter',
  'Marina Punat d.o.o.',
  'INA d.d.',
  'Ferramenta Rossi & Figli S.n.c.',
  'Bar Riva',
];
const CITIES = ['SPLIT', 'PUNAT', 'KRK', 'ANTIBES'];

/**
 * Gets the shop's name as words in capitals, and answers what stands on the payment.
 */
type Till = (shop: readonly string[], random: Random) => string;

/** What the bank calls the shop, by how that is made of its name in capitals. The empty key is the whole name. */
const TILLS: Record<string, Till> = {
  '': (shop) => shop.join(' '),
  'with its city': (shop, random) => [...shop, random.of(CITIES)].join(' '),
  'by half of its name': (shop, random) =>
    [...shop.slice(0, Math.ceil(shop.length / 2)), `P-${1000 + random.below(9000)}`, random.of(CITIES)].join(' '),
  'with the last word first': (shop) => [shop.at(-1), ...shop.slice(0, -1)].join(' '),
  'cut off': (shop) => shop.join(' ').slice(0, 12).trim(),
  'by its terminal': (_shop, random) => `SUMUP *${random.below(9000)}`,
};

/**
 * “Konzum plus d.o.o.” becomes KONZUM, PLUS and D.O.O. Half of that, rounded up, is KONZUM PLUS,
 * and so is what remains of it when it is cut off after 12 characters and trimmed.
 */
const inCapitals = (shop: string) => stripAccents(shop).toUpperCase().split(' ');

/** What others were paid of that sum. */
const BESIDE: Record<string, Till | null> = {
  '': null,
  'beside another shop’s': (shop, random) => {
    // The first word is enough to leave the shop itself out, as no two of `SHOPS` begin alike. A
    // new shop has to keep to that, or its namesake is left out too.
    const others = SHOPS.map(inCapitals).filter((other) => other[0] !== shop[0]);
    return [...random.of(others), random.of(CITIES)].join(' ');
  },
  'beside a parking meter’s': (_shop, random) => `PARKING ${random.of(CITIES)}`,
};

function slipOf(supplier: string, day: string, total: number) {
  const file = { url: 'https://files.example/1', sha256: 'a'.repeat(64) };
  const read = { total, issue_date: day, supplier_name: supplier };
  const slip = normalizeReceiptPayload({ kind: 'varnholt.receipt', file, ...read });
  // A slip that is refused stops the run. It must not pass for one that is linked to nothing.
  if ('error' in slip) throw new Error(slip.error);
  return slip;
}

function answerTo(till: string, beside: string, isListed: boolean, seed: number): Answer {
  const random = new Random(seed);
  // Drawn before anything else, so a seed has the same shop, day and total in all combinations,
  // and their answers can be compared.
  const [shop, day, total] = [random.of(SHOPS), `2026-06-${10 + random.below(15)}`, 5 + random.below(20_000) / 100];
  const paid = (id: string, at: Till | null | undefined): BankTransaction[] => {
    // The day is drawn even if no payment comes of it. So the other payment of a seed is the same
    // whether its own is missing or listed under the whole name.
    const date = addDays(day, random.below(4));
    const merchant = at?.(inCapitals(shop), random);
    const card = { partnerName: null, narrative: null, walletKind: 'card' } as const;
    // Without a till there is no merchant, and so no payment.
    return merchant ? [bankTransaction({ ...card, id, merchant, date, amount: -total })] : [];
  };
  // Both payments are of the slip's total, so the sum can't tell them apart. Their ids are also
  // the words of the answer.
  const ledger = [...paid('its own', isListed ? TILLS[till] : null), ...paid('another’s', BESIDE[beside])];
  const { transferId } = planReceiptLink(slipOf(shop, day, total), ledger, new Set());
  return {
    question: 'to which payment is the slip linked?',
    madeOf: [till, beside, isListed ? '' : 'before the bank lists its own'].filter(Boolean),
    input: `“${shop}” among ${ledger.map(({ merchant }) => `“${merchant}”`).join(' and ') || 'none'}`,
    says: transferId ?? 'none',
    right: isListed ? 'its own' : 'none',
  };
}

/**
 * Without its own payment the till is never looked up, so that case runs once for each entry of
 * `BESIDE` and not once for each till.
 */
export const answers: Answers = () =>
  Object.keys(BESIDE).flatMap((beside) => [
    ...range(OF_EACH).map((seed) => answerTo('', beside, false, seed)),
    ...Object.keys(TILLS).flatMap((till) => range(OF_EACH).map((seed) => answerTo(till, beside, true, seed))),
  ]);
