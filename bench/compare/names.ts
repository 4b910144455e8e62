/**
 * Two names: do they belong to one supplier, or to one person? Versions have answered that under many names, so it is asked where it
 * matters, of functions that stay. What a version doesn't have is left out alone, and so each question loads its own.
 */
import type { HeldDocument } from '#core/import/candidates/duplicates';
import type { MoneyItem } from '#shared/budget/report/records';
import type { ImportLine } from '#shared/import/lines';
import type { Employee } from '#shared/payroll/records';
import { type Pair, pairsOfPeople, pairsOfSuppliers } from '../frame/names';
import type { Answer, Answers } from './answer';

/**
 * A number of seeds, not of pairs: each kind of name is written in each way by this many seeds,
 * and a way that leaves the name as it was gives no pair.
 */
const OF_EACH = 12;

type Ask = (one: string, other: string) => boolean;
/**
 * The import waits inside the function, so that a module which can't be loaded costs its own
 * question and no other.
 */
type Questions = Record<string, () => Promise<Ask>>;

/**
 * Both papers get the same number, sum, currency and day from here, so that an answer can turn on
 * nothing but the names.
 */
const INVOICE = { number: '896/26', total: 420, currency: 'EUR', date: '2026-06-08' };
const BILL = { kind: 'bill', date: '2026-06-08', amount_minor: 42_000, invoice_number: '896/26' };

const OF_SUPPLIERS: Questions = {
  'may a payment to the one have been to the other?': async () => {
    const { isLikelyPayee } = await import('#core/payments/earlier/same-invoice');
    // Amount and currency agree on both sides, which leaves the beneficiary to decide.
    const payingTo = (beneficiaryName: string) => ({ amount: 420, currency: 'EUR', beneficiaryName });
    return (one, other) => isLikelyPayee(payingTo(one), payingTo(other));
  },
  'does money from the one give back a payment to the other?': async () => {
    const { isSameParty } = await import('#core/ledger/returned');
    return (one, other) => isSameParty({ partnerName: one }, { partnerName: other });
  },
  'is a payment to the one a transfer within the company, if that is called like the other?': async () => {
    const { likenessTest } = await import('#core/store/own-transfers');
    // The test is built from the other's name and asked about the one's. Any result but 2 counts
    // as no.
    return (one, other) => likenessTest([other])({ partnerName: one, narrative: null, reference: null }) === 2;
  },
  'is an imported invoice of the one the same as that of the other?': async () => {
    const { duplicateFinder } = await import('#core/import/candidates/duplicates');
    return (one, other) => {
      const find = duplicateFinder([{ ...INVOICE, id: 1, vendor: other } as HeldDocument]);
      // The other's invoice is the one held and the one's is the line to import. A find of any
      // strength but “same” is a no.
      return find({ ...INVOICE, ref: 'export:1', supplier: one } as ImportLine).some(
        ({ strength }) => strength === 'same',
      );
    };
  },
  'does the budget count a bill of the one and its scan of the other once?': async () => {
    const { repeatedBills } = await import('#shared/budget/report/repeated-bills');
    return (one, other) => {
      const bills = [one, other].map((counterparty) => ({ ...BILL, counterparty }) as MoneyItem);
      // The bills differ in their counterparty alone. One entry for the two means that one of them
      // was taken for a repeat, and an empty answer means that both count.
      return repeatedBills(bills, () => false).size === 1;
    };
  },
};

const employee = (id: number, fullName: string, iban: string | null) => ({ id, fullName, iban }) as Employee;

const OF_PEOPLE: Questions = {
  'does an account of the one belong to the other?': async () => (await import('#shared/person-names')).nameOnePerson,
  'is a contract of the one for the other?': async () => {
    const { employeeNamed } = await import('#shared/payroll/people');
    // Neither side gives an account, so the name has to do it.
    return (one, other) => employeeNamed([employee(1, one, null)], other, null) !== undefined;
  },
  'is it for the other, who shares an account with somebody?': async () => {
    const { employeeNamed } = await import('#shared/payroll/people');
    const somebody = employee(1, 'Xenia Quist', 'MT1');
    // Both employees have the account MT1 and somebody comes first, so the account can't settle
    // it. Finding nobody is a no, as is finding employee 1.
    return (one, other) => employeeNamed([somebody, employee(2, one, 'MT1')], other, 'MT1')?.id === 2;
  },
};

const inWords = (isSo: boolean) => (isSo ? 'yes' : 'no');

/**
 * The questions are loaded side by side, but `Promise.all` keeps their order, so the answers come
 * out in the order in which the questions are written.
 */
async function answersTo(questions: Questions, pairs: readonly Pair[]): Promise<Answer[]> {
  const answered = Object.entries(questions).map(async ([question, load]): Promise<Answer[]> => {
    // Loading and asking are both inside. If a function throws for a single pair, its question
    // gives no answers at all, rather than some of them.
    try {
      const ask = await load();
      return pairs.map(({ one, other, madeOf, areOne }) => {
        const input = `“${one}” and “${other}”`;
        return { question, madeOf, input, says: inWords(ask(one, other)), right: inWords(areOne) };
      });
    } catch {
      return [];
    }
  });
  return (await Promise.all(answered)).flat();
}

export const answers: Answers = async () => [
  ...(await answersTo(OF_SUPPLIERS, pairsOfSuppliers(OF_EACH))),
  ...(await answersTo(OF_PEOPLE, pairsOfPeople(OF_EACH))),
];
