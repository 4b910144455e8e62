/*
 * Replays three equal monthly bills of one payee day by day on a test clock, and checks that each
 * ends up with a payment of its own. The steps of different bills overlap, as one may be paid
 * before it is written, or marked after the next has come. The second test takes one link off by
 * hand, and checks that the matching neither restores it nor makes up for it with a later payment.
 */
import { expect, test } from 'vitest';
import { linksOf, unlinkDocument } from '#core/documents/links';
import { addDays, DAY_MS, daysBetween, utcDay } from '#shared/days';
import { addPayment } from '#testing/fixtures/documents';
import { startMarking, TO_SUPPLIER } from '#testing/fixtures/marked-bills';
import { signIn } from '#testing/sign-in';
import { billsOfDocuments } from '../papers';

const ISSUED = ['2026-06-18', '2026-07-18', '2026-08-18'];

/** A berth's bills. Each is paid and marked so many days after its own. */
async function startBerth({ paid, marked }: { paid: number; marked: number }) {
  const company = await startMarking();
  const { core, mcId, approve, mark, readBank, paidBy } = company;
  const goTo = async (day: string) => {
    await core.clock.jump(daysBetween(utcDay(core.clock.now()), day) * DAY_MS);
    await core.clock.run(signIn(core, core.sandbox));
  };
  const bills = new Map<string, string>();
  // The steps are described here and run later, in order of their days. With paid at -4, the bill
  // of 18 June is paid on 14 June, before it is approved.
  const steps = ISSUED.flatMap((date, index) => [
    { day: date, run: async () => void bills.set(date, await approve({ number: `${101 + index}`, date })) },
    {
      day: addDays(date, paid),
      run: () => {
        addPayment(mcId, date, 1180, { ...TO_SUPPLIER, date: addDays(date, paid), narrative: 'Berth' });
        return readBank();
      },
    },
    { day: addDays(date, marked), run: () => mark(bills.get(date) ?? '') },
  ]);
  for (const { day, run } of steps.sort((one, other) => one.day.localeCompare(other.day))) {
    // The clock goes forward only. A step whose day is already reached or past runs at once.
    if (day > utcDay(core.clock.now())) await goTo(day);
    await run();
  }
  return { ...company, goTo, paid: () => ISSUED.map((date) => paidBy(date).join()) };
}

test.each([
  ['a standing order had paid them days before', { paid: -4, marked: 40 }],
  ['the supplier debited them days later', { paid: 8, marked: 1 }],
  ['they were paid and marked weeks later', { paid: 13, marked: 41 }],
])('of equal monthly bills none is left without its payment, though %s', async (_how, days) => {
  const { paid } = await startBerth(days);
  expect(paid()).toEqual(['101', '102', '103']);
});

test('a payment that a person has taken off its bill is for none of the row, nor is what another like bill waits for', async () => {
  const { core, mcId, approve, goTo, readBank, paidBy, paid } = await startBerth({ paid: 2, marked: 4 });
  const [last = 0] = [...billsOfDocuments(mcId).keys()].sort((one, other) => other - one);
  for (const { id } of linksOf(last)) unlinkDocument(id);
  await goTo('2026-09-20');
  await approve({ number: '104', date: '2026-09-18' });
  await core.clock.run(core.bridge.syncLogNow(null));
  // Two payments are now free: that of 20 August, which is kept off its own bill, and this one,
  // which is left for 104 while that is unmarked.
  addPayment(mcId, 'next', 1180, { ...TO_SUPPLIER, date: '2026-09-20', narrative: 'Berth' });
  await readBank();
  expect([...paid(), paidBy('next').join()]).toEqual(['101', '102', '', '']);
});
