/** Aurelia's To Pay, with a bill in every lane, and payment requests in both directions. */
import { invoicePdf } from '#sandbox/model/samples';
import { accountAt } from '#sandbox/model/samples/banks';
import { BUYERS, SUPPLIERS, type Supplier } from '#sandbox/model/samples/parties';
import { type Actor, type Bill, fingerprintOf } from '#sandbox/network/bills/bills';
import type { Sandbox } from '#sandbox/sandbox';
import { addDays, DAY_MS, localDay, MINUTE_MS } from '#shared/days';
import { ACCOUNTS } from './books/accounts';
import { chance } from './books/book';
import { PAID_BY_CARD } from './books/stories';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoCompanyName } from './people';

/** What has happened to a bill since it was read. */
type Story = (network: Sandbox['network'], bill: Bill) => void;

/**
 * One row of BILLS. `daysAgo` dates both the invoice and its arrival, and story n runs 2n days
 * later, so a bill needs a `daysAgo` of at least twice its number of stories. With 3 days and two
 * stories, the second would fall on tomorrow.
 */
interface DemoBill {
  vendor: Supplier;
  number: string;
  total: number;
  daysAgo: number;
  /** Who added it; without one it came by mail. */
  by?: keyof typeof DEMO_PEOPLE;
  /**
   * Counts just for a bill that came by mail; with `by` set, the upload source carries no trust.
   */
  isUnknownSender?: boolean;
  stories?: Story[];
}

function actor(role: keyof typeof DEMO_PEOPLE): Actor {
  return { uid: DEMO_PEOPLE[role].uid, name: DEMO_PEOPLE[role].name };
}

/**
 * The approval holds the bill's fingerprint as it is at that moment, and is on the bill before the
 * move. Stories take their times from the network, whose clock `back` has shifted, and not from
 * the system.
 */
const approved: Story = (network, bill) => {
  bill.approvals.push({ by: actor('owner'), at: network.nowIso(), fingerprint: fingerprintOf(bill) });
  network.bills.move(bill, 'decide', 'approved', actor('owner'));
};

/**
 * The manager makes the move, while the entry in `asked` names the owner, who is to answer.
 */
const ownerAsked: Story = (network, bill) => {
  const note = 'This is above the yard’s quote. Are you happy with the extra work on the stabilisers?';
  bill.body.review.asked.push({ who: DEMO_PEOPLE.owner.uid, at: network.nowIso(), note });
  network.bills.move(bill, 'ask', 'to_review', actor('manager'), note);
};

const infoNeeded: Story = (network, bill) => {
  const what = 'Which charter were these provisions for?';
  bill.body.review.info_needed = { what, from: 'submitter', at: network.nowIso() };
  network.bills.move(bill, 'info', 'needs_info', actor('manager'), what);
};

/**
 * Goes to paid without an approval, since the captain's card has already settled it.
 */
const paidByCard: Story = (network, bill) => {
  bill.body.payment = { method: 'card', paid_at: network.nowIso() };
  network.bills.move(bill, 'pay', 'paid', actor('captain'));
};

/**
 * `denied.by` holds a name to show, where `asked` in the review holds a uid.
 */
const rejected: Story = (network, bill) => {
  const reason = 'The yacht was not in Split on these dates.';
  bill.body.decision = { denied: { by: DEMO_PEOPLE.manager.name, reason, at: network.nowIso() } };
  network.bills.move(bill, 'decide', 'denied', actor('manager'), reason);
};

/** The approved bill whose payment the manager has begun. */
export const BILL_BEING_PAID = 'NS-77412';

const { chandler, marina, fuel, shipyard, agent, provisions, telecom } = SUPPLIERS;
/**
 * The fields from `accountAt` come last and replace the supplier's own, so BP-2340 asks for money
 * at another account than BP-2291 from the same vendor.
 */
const FUEL_WITH_OTHER_IBAN = { ...fuel, ...accountAt('LT121000011101001000') };

/**
 * The order need not follow the dates, because each bill sets its own clock. The card bill takes
 * its number, total and age from PAID_BY_CARD.
 */
const BILLS: DemoBill[] = [
  { vendor: agent, number: 'JYA-3318', total: 640, daysAgo: 26, stories: [rejected] },
  { vendor: chandler, ...PAID_BY_CARD, by: 'captain', stories: [paidByCard] },
  { vendor: telecom, number: BILL_BEING_PAID, total: 1428, daysAgo: 25, stories: [approved] },
  { vendor: fuel, number: 'BP-2291', total: 11_346, daysAgo: 32, by: 'captain', stories: [approved] },
  { vendor: marina, number: 'PSC-10482', total: 4680, daysAgo: 18, stories: [approved] },
  { vendor: provisions, number: 'MVP-6620', total: 2173.3, daysAgo: 9, by: 'captain', stories: [infoNeeded] },
  { vendor: shipyard, number: 'F-0811', total: 27_830, daysAgo: 6, by: 'manager', stories: [ownerAsked] },
  { vendor: chandler, number: 'KM-5144', total: 1298, daysAgo: 3, by: 'captain' },
  { vendor: FUEL_WITH_OTHER_IBAN, number: 'BP-2340', total: 8906, daysAgo: 2 },
  { vendor: agent, number: 'JYA-3402', total: 925, daysAgo: 1, isUnknownSender: true },
];

/** Does something as of a time of an earlier day. */
function back<Result>({ network }: Sandbox, days: number, work: () => Result): Result {
  const { clockSkewMs } = network;
  // Besides the whole days it takes off 0 to 89 minutes, fixed by `days` alone: a chance of 0.5
  // gives 45 minutes. Bills of the same age therefore get the same offset.
  network.clockSkewMs -= days * DAY_MS + Math.floor(chance('bill', days) * 90) * MINUTE_MS;
  try {
    return work();
  } finally {
    // Restores the clock even when `work` throws. `work` has to be synchronous: anything after an
    // await in it would run at the present time again.
    network.clockSkewMs = clockSkewMs;
  }
}

/** The bill arrives on its date, and each of its stories follows two days after the last. */
async function seedBill(sandbox: Sandbox, demo: DemoBill): Promise<void> {
  const { network } = sandbox;
  const { vendor, number, total, daysAgo, by, isUnknownSender, stories = [] } = demo;
  // Made before the clock is turned back, because `back` cannot span an await.
  const pdf = await invoicePdf({ vendor, number, total, buyer: BUYERS.aurelia, date: addDays(localDay(), -daysAgo) });
  const mail = { from: vendor.email ?? '', trust: isUnknownSender ? 'unknown' : 'accepted' } as const;
  const source = by ? { channel: 'upload', by: DEMO_PEOPLE[by].uid } : { channel: 'mail', mail };
  const bill = back(sandbox, daysAgo, () =>
    network.bills.receive(DEMO_COMPANIES.aurelia.uid, `${number}.pdf`, pdf, source, by && actor(by)),
  );
  // The stories change the same bill in turn. For JYA-3318, which arrived 26 days ago, the
  // rejection at index 0 happens 24 days ago.
  for (const [index, story] of stories.entries()) back(sandbox, daysAgo - 2 * (index + 1), () => story(network, bill));
}

/**
 * Lists just the company's main account, under the account's own name as label.
 */
function publishAccount({ network }: Sandbox, company: DemoCompanyName): void {
  const { uid, name, connectionUid } = DEMO_COMPANIES[company];
  const { iban, currency, name: label } = ACCOUNTS[company].main;
  network.payDirectory.put(uid, name, [{ iban, currency, label, bic: null, bank_name: 'Tolvik' }], connectionUid);
}

function seedRequests(sandbox: Sandbox): void {
  const { network } = sandbox;
  for (const company of ['aurelia', 'management'] as const) publishAccount(sandbox, company);
  const { aurelia, management } = DEMO_COMPANIES;
  const terms = { currency: 'EUR', due: addDays(localDay(), 14) };
  // Without a `to_uid` this request names no payer on the service. The one from the management
  // company names Aurelia, which gives her one in each direction. Both are made at the present
  // time, unlike the bills.
  network.payreqs.create(aurelia.uid, { ...terms, amount: '345000', reference: 'Charter extras' }, actor('captain'));
  const recharge = { ...terms, amount: '78000', reference: 'Crew travel', to_uid: aurelia.uid };
  network.payreqs.create(management.uid, recharge, actor('operator'));
}

export async function seedBills(sandbox: Sandbox): Promise<string[]> {
  // One at a time, so that bills are received in the order of the list and not in the order in
  // which their PDFs get ready.
  for (const bill of BILLS) await seedBill(sandbox, bill);
  seedRequests(sandbox);
  return [];
}

/** What the market has asked its clients for: a yacht on the service, and one that is not. */
export function seedSupplier(sandbox: Sandbox): string[] {
  publishAccount(sandbox, 'supplier');
  const { boreas, supplier } = DEMO_COMPANIES;
  const terms = { currency: 'EUR', due: addDays(localDay(), 10) };
  const requests = [
    { ...terms, amount: '126400', reference: 'MVP-6688', to_uid: boreas.uid },
    { ...terms, amount: '38900', reference: 'MVP-6691' },
  ];
  for (const request of requests) sandbox.network.payreqs.create(supplier.uid, request, actor('supplier'));
  return [];
}
