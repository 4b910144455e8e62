/** What is known around a company's bills. */
import { peopleOf } from '#core/provisioning/members';
import { mapConcurrently, nextTurn } from '#shared/async';
import type { BillDetail } from '#shared/bills/detail';
import { indexBy } from '#shared/collections';
import { bareUid } from '#shared/provisioning/ids';
import { isKeyOf } from '#shared/values';
import type { CompanyPerson } from '../../bills/client/people';
import { moneyBackReader } from '../../bills/money-back';
import { accountsOfPayees } from '../../payee-accounts';
import { apaFromBill, apaReader } from '../facts/apa';
import { budgetFacts } from '../facts/budget';
import type { BillOrderFacts, OrderBook } from '../facts/orders';
import { restsOf } from '../facts/rests';
import { billActs } from '../kept';
import type { OrderLink, ToPayApa, ToPayOrder } from '../records';
import type { FactsOfBill } from './bill-record';

/**
 * Bounds how many refunds have their advance read at the same time; the others wait for a free
 * slot.
 */
const CHARTERS_AT_ONCE = 4;

/** What the head of each department is called. */
const HEADS = {
  galley: 'chef',
  interior: 'chief stew',
  engineering: 'chief engineer',
  deck: 'bosun',
  bridge: 'first officer',
};

/**
 * Looks up members and people once, so the function it returns can be called for every order
 * without reading them again. A lead in `galley` becomes "chef", a lead in a department outside
 * HEADS, say `spa`, becomes "head of spa", and anyone else keeps the role from `people`. Someone
 * missing from `people` is still returned, as "Someone" with the role "crew".
 */
function requesterIn(primary: number, people: readonly CompanyPerson[]) {
  const members = peopleOf(primary);
  const known = indexBy(people, ({ uid }) => uid);
  return (person: string | null): ToPayOrder['requester'] => {
    if (!person) return null;
    const uid = bareUid(person);
    const { dept, lead } = members.get(uid) ?? {};
    const headWords = lead && dept && (isKeyOf(dept, HEADS) ? HEADS[dept] : `head of ${dept}`);
    const { name = 'Someone', role = 'crew' } = known.get(uid) ?? {};
    return { uid, name, roleWords: headWords || role };
  };
}

/**
 * Only refunds get an entry. Any other bill is absent from the map, which `factsOf` turns into
 * null.
 */
async function advancesOf(primary: number, bills: readonly BillDetail[]): Promise<Map<string, ToPayApa | null>> {
  const read = apaReader(primary);
  const refunds = bills.filter(({ kind }) => kind === 'apa_refund');
  const advances = await mapConcurrently(refunds, CHARTERS_AT_ONCE, async (refund) => {
    return [refund.bill, apaFromBill(refund.apa, await read(refund))] as const;
  });
  return new Map(advances);
}

/** Answers the facts of each of these bills, in their order. */
export async function factsOf(
  primary: number,
  bills: readonly BillDetail[],
  people: readonly CompanyPerson[],
  orderBook: Promise<OrderBook>,
): Promise<FactsOfBill[]> {
  // The service takes its time over these, and the rest needs none of it.
  const advances = advancesOf(primary, bills);
  const orders = await orderBook;
  const requesterOf = requesterIn(primary, people);
  const accountsOf = accountsOfPayees(primary);
  const rests = restsOf(primary, bills);
  const moneyBackOf = moneyBackReader(primary);
  const names = new Map(people.map(({ uid, name }) => [uid, name]));

  // Binds one bill's tolerance and credit, so an order found through it is shown with that bill's
  // terms. An order that the book does not hold gives null.
  function orderWith({ tolerance, credit }: BillOrderFacts) {
    return (order: string, link: OrderLink): ToPayOrder | null => {
      const entry = orders.find(order);
      if (!entry) return null;
      // `state` and `billed` are taken out here so that the spread below does not carry them into
      // the record; `requester` is taken out to be replaced by the person it stands for.
      const { state: _state, billed: _billed, requester, ...shown } = entry;
      return { ...shown, link, requester: requesterOf(requester), tolerance, creditWords: credit };
    };
  }

  // `apa` is left out because the advances are still being read. Facts are pushed one bill at a
  // time, in the order of `bills`, since the last line pairs them again by index.
  const facts: Omit<FactsOfBill, 'apa'>[] = [];
  for (const bill of bills) {
    await nextTurn();
    const ofOrder = orders.factsOf(bill);
    const orderOf = orderWith(ofOrder);
    facts.push({
      // Null for a person who is not in `people`, so `addedByOf` can fall back on the bill's own
      // label.
      nameOf: (person) => names.get(bareUid(person)) ?? null,
      orderOf,
      proposed: ofOrder.proposed ? orderOf(ofOrder.proposed, 'proposed') : null,
      mayBeFromOrder: ofOrder.mayBeFrom,
      saidWithoutOrder: ofOrder.saidWithout,
      budget: await budgetFacts(primary, bill, ofOrder.proposed, rests.get(bill.bill)),
      acts: billActs(primary, bill.bill),
      accountsBefore: accountsOf(bill.payee.name ?? ''),
      moneyBack: moneyBackOf(bill),
      restMinor: rests.get(bill.bill) ?? null,
    });
  }
  const read = await advances;
  return facts.map((known, index) => ({ ...known, apa: read.get(bills[index]?.bill ?? '') ?? null }));
}
