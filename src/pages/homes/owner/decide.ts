/** The payments that wait for the owner: those asked of them here, and those that lie at a bank. */
import type { OwnerHomeFacts } from '#core/homes/records';
import type { ApprovalItem } from '#core/payments/approval';
import { companyLabelOf } from '#pages/companies/roster';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { coalesced, until } from '#pages/kit/lifetime';
import { focusPlace } from '#pages/kit/redraw/places';
import { steady } from '#pages/kit/redraw/repaint';
import { muted } from '#pages/kit/text';
import { sendDecision } from '#pages/payments/approval-cards';
import { isOpenApproval } from '#pages/payments/approval-cards/words';
import { getOrCreate, sumBy } from '#shared/collections';
import type { AppFlavor } from '#shared/edition';
import type { BadgeRow } from '#shared/seats';
import { isoUtc } from '#shared/stamps';
import { compareText, joinPresent } from '#shared/text';
import { followArrivals, isArriving } from '../frame/arrivals';
import { type Asked, askedCard, bankWaitCard, type CompanyBankWait, type Decision } from './payment-cards';
import { type Elsewhere, elsewhereWords } from './words/decide';

const NOTHING = 'Nothing waits for your decision.';
const WHAT_APPEARS =
  'When an operator asks you about a payment, or a bank holds one for your approval, it appears here.';

const UNREAD = 'Not all that waits for your decision could be read.';
const NOT_KNOWN = 'What waits for your decision is not known yet: companies are still arriving on this Mac.';

interface DecideOptions {
  facts: OwnerHomeFacts;
  now: number;
  app: AppFlavor;
  signal: AbortSignal;
  /** How many payments wait, and what else does; null while that is not known. */
  onCount(waiting: { payments: number; elsewhere: Elsewhere } | null): void;
}

/** What is known of all that waits. */
interface Waiting {
  /** Null until it is read for the first time. */
  asked: Asked[] | null;
  atBanks: CompanyBankWait[];
  elsewhere: Elsewhere | null;
  /** The last read has failed, so there may be more. */
  isUnread: boolean;
}

/** Fills the host now, and again when something else waits. */
export function decideSection(host: HTMLElement, { facts: opened, now, app, signal, onCount }: DecideOptions): void {
  const { companies } = opened;
  const areArriving = companies.some(isArriving);
  const waiting: Waiting = { asked: null, atBanks: atBanksOf(opened), elsewhere: null, isUnread: false };
  let known = opened.decide;

  // A card stays while its payment does, with the note that is being written in it.
  const cards = new Map<Asked, HTMLElement>();
  const cardOf = (item: Asked) =>
    askedCard(item, { context: known[item.paymentRecordId], now }, (decision, note) => decide(item, decision, note));

  function paint(): void {
    const { asked, atBanks, elsewhere } = waiting;
    const count = countOf(waiting, areArriving);
    const returnFocus = focusPlace(host);
    fill(
      host,
      // Without a payment here, the line below names what waits elsewhere.
      el('h2', { class: 'rh-eb' }, joinPresent(['DECIDE', count ? String(count) : null])),
      !count && notice(waiting, areArriving, read),
      (asked ?? []).map((item) => getOrCreate(cards, item, () => cardOf(item))),
      atBanks.map(bankWaitCard),
    );
    steady(
      host,
      (asked ?? []).map(({ paymentRecordId }) => paymentRecordId),
    );
    returnFocus();
    onCount(count !== null && elsewhere ? { payments: count, elsewhere } : null);
  }

  /** Answers whether the decision was taken. */
  async function decide(item: Asked, decision: Decision, note: string): Promise<boolean> {
    const answer = await sendDecision(item, decision, note);
    if (!answer.ok) {
      if (answer.code === 'changed') await read();
      return false;
    }
    waiting.asked = (waiting.asked ?? []).flatMap((each) => {
      if (each !== item) return each;
      return decision === 'question' ? { ...each, state: decision } : [];
    });
    if (!signal.aborted) paint();
    return true;
  }

  const read = coalesced(async () => {
    const before = JSON.stringify(waiting);
    // The home is drawn anew while companies arrive.
    const isFresh = !waiting.asked || areArriving;
    const mcIds = companies.map(({ mcId }) => mcId);
    try {
      const [facts, elsewhere, ...lists] = await Promise.all([
        isFresh ? opened : bridge.roleHomeFacts('owner', { mcIds }),
        waitingInSeats(app),
        ...companies.map(({ mcId, label }) => waitingOf(mcId, label)),
      ]);
      const shown = new Map(waiting.asked?.map((item) => [JSON.stringify(item), item]));
      const found = lists.flat().sort((one, other) => compareText(askedAt(one), askedAt(other)));
      const asked = found.map((item) => shown.get(JSON.stringify(item)) ?? item);
      Object.assign(waiting, {
        asked,
        atBanks: atBanksOf(facts),
        elsewhere: { ...elsewhere, ...budgetsOf(facts) },
        isUnread: false,
      } satisfies Waiting);
      known = facts.decide;
    } catch {
      waiting.isUnread = true;
    }
    if (!signal.aborted && JSON.stringify(waiting) !== before) paint();
  });

  paint();
  void read();
  until(signal, bridge.onSeatsChanged(read));
  followArrivals(host, signal, read);
}

function atBanksOf({ companies }: OwnerHomeFacts): CompanyBankWait[] {
  return companies.flatMap(({ label: company, bankWaits }) => bankWaits.map((wait) => ({ ...wait, company })));
}

/** How many payments wait; null while that is not known. */
function countOf({ asked, atBanks, isUnread }: Waiting, areArriving: boolean): number | null {
  if (!asked || isUnread) return null;
  return asked.length + atBanks.length || (areArriving ? null : 0);
}

/** What stands in place of the cards, or over them while there may be more. */
function notice(waiting: Waiting, areArriving: boolean, read: Action): HTMLElement {
  return waiting.isUnread
    ? banner({ tone: 'bad', text: UNREAD, actions: button('Try again', { onClick: read }) })
    : el('div', { class: 'k-card hb-card' }, muted(quietWords(waiting, areArriving)));
}

function quietWords({ asked, elsewhere }: Waiting, areArriving: boolean): string {
  if (!asked || !elsewhere) return 'Looking for the payments that wait for you…';
  return areArriving ? NOT_KNOWN : `${elsewhereWords(elsewhere) ?? NOTHING} ${WHAT_APPEARS}`;
}

function budgetsOf({ companies }: OwnerHomeFacts): Pick<Elsewhere, 'budgets' | 'budgetsOf'> {
  const [only, ...others] = companies.filter(({ budgetWaits }) => budgetWaits > 0);
  const budgets = sumBy(companies, ({ budgetWaits }) => budgetWaits);
  return { budgets, budgetsOf: others.length === 0 ? only?.label : undefined };
}

/** Only the workspace has Approvals, which shows a company's bills too. */
async function waitingInSeats(app: AppFlavor): Promise<Omit<Elsewhere, 'budgets'>> {
  const { badges } = await bridge.seatsState();
  const inApprovals = (row: BadgeRow) => (app === 'thistlecomb' ? row.approvals : 0);
  const bills = Object.entries(badges).filter(([, row]) => inApprovals(row) === 0 && row.to_pay > 0);
  const [only, ...others] = bills.map(([mcId]) => companyLabelOf(Number(mcId)));
  return {
    approvals: sumBy(Object.values(badges), inApprovals),
    toPay: sumBy(bills, ([, row]) => row.to_pay),
    toPayOf: others.length === 0 ? only : undefined,
  };
}

/** Those on which the person can decide. */
async function waitingOf(mcId: number, company: string): Promise<Asked[]> {
  const items = await bridge.approvalsList(mcId);
  return items.filter((item) => isOpenApproval(item) && item.canDecide).map((item) => ({ ...item, company }));
}

function askedAt({ askedAt: at, payment }: ApprovalItem): string {
  return isoUtc(at) ?? isoUtc(payment.createdAt) ?? '';
}
