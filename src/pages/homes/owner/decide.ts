/** The payments that wait for the owner: those asked of them here, and those that lie at a bank. */
import type { ApprovalFacts, BankWait, OwnerHomeFacts } from '#core/homes/records';
import type { ApprovalItem } from '#core/payments/approval';
import type { DecisionWord } from '#core/payments/approval/decisions';
import { companyLabelOf } from '#pages/companies/roster';
import { amount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { coalesced, until } from '#pages/kit/lifetime';
import { focusPlace } from '#pages/kit/screens/redraw';
import { mono, muted, toned } from '#pages/kit/text';
import { noteBox, sendDecision } from '#pages/payments/approval-cards';
import { isOpenApproval } from '#pages/payments/approval-cards/words';
import { getOrCreate, sumBy } from '#shared/collections';
import { DAY_MS, localDay, localTime } from '#shared/days';
import type { AppFlavor } from '#shared/edition';
import type { BadgeRow } from '#shared/seats';
import { isoUtc } from '#shared/stamps';
import { capitalize, compareText, joinPresent } from '#shared/text';
import { dayAndMonth, shortWeekdayName } from '#shared/written-days';
import { card, chip } from '../blocks/pieces';
import { followArrivals, isArriving } from '../frame/arrivals';
import { bankWaitChip, destinationWords, type Elsewhere, elsewhereWords } from './words/decide';

type Decision = Extract<DecisionWord, 'approved' | 'declined' | 'question'>;

const STATE_LINES: Partial<Record<ApprovalItem['state'], string>> = {
  question: 'You asked a question — waiting for the answer',
  changed: 'Changed since you approved it — decide again',
};

const NOTHING = 'Nothing waits for your decision.';
const WHAT_APPEARS =
  'When an operator asks you about a payment, or a bank holds one for your approval, it appears here.';

const UNREAD = 'Not all that waits for your decision could be read.';
const NOT_KNOWN = 'What waits for your decision is not known yet: companies are still arriving on this Mac.';

/** A payment may lie on any bank of its company, so the company's name goes with it. */
interface Asked extends ApprovalItem {
  company: string;
}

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
  atBanks: (BankWait & { company: string })[];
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
      el('h2', { class: 'rh-eb' }, joinPresent(['DECIDE', count?.toString()])),
      !count && notice(waiting, areArriving, read),
      (asked ?? []).map((item) => getOrCreate(cards, item, () => cardOf(item))),
      atBanks.map(bankWaitCard),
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

function atBanksOf({ companies }: OwnerHomeFacts): Waiting['atBanks'] {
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

interface About {
  context: ApprovalFacts | undefined;
  now: number;
}

function askedCard(
  item: Asked,
  { context, now }: About,
  decide: (decision: Decision, note: string) => Promise<boolean>,
): HTMLElement {
  const { company, payment, askedBy, askNote, decisions, state } = item;
  const last = decisions.at(-1);
  const asker = askedBy && joinPresent([`asked by ${askedBy}`, clockOrDay(item.askedAt, now)], ', ');
  const line = STATE_LINES[state];
  const { payee, account, known } = destinationWords(payment, context);
  const withNote = (decision: Decision, label: string, goLabel: string, required: boolean) => () =>
    noteBox(element, label, goLabel, (note) => decide(decision, note), required);
  const element: HTMLElement = paymentCard(
    { ...payment, beneficiaryName: payee },
    joinPresent([company, payment.reference, asker]),
    account && muted(mono(account)),
    line && toned('warn', line),
    askNote && el('p', {}, `“${askNote}”`),
    last?.decision === 'answer' && last.note && el('p', {}, `${last.by || 'The operator'} answered: “${last.note}”`),
    known && muted(capitalize(known)),
    row(
      { wrap: true, justify: 'end' },
      button('Decline', { onClick: withNote('declined', 'Why not? (optional)', 'Decline', false) }),
      button('Ask a question', { onClick: withNote('question', 'Your question for the operator', 'Ask', true) }),
      button('Approve', { kind: 'primary', onClick: () => decide('approved', '') }),
    ),
  );
  return element;
}

/** It has no buttons: the payment is finished in the bank. */
function bankWaitCard({ company, ...wait }: Waiting['atBanks'][number]): HTMLElement {
  const place = `waiting in ${wait.bankName.replace(/ Business$/, '')}`;
  const sub = joinPresent([company, wait.reference, place]);
  return paymentCard(wait, sub, row({}, chip(bankWaitChip(wait), 'warn')));
}

function paymentCard(
  payment: Pick<BankWait, 'amount' | 'currency' | 'beneficiaryName' | 'reference'>,
  sub: string,
  ...rest: Content[]
): HTMLElement {
  const payee = payment.beneficiaryName || payment.reference || 'Payment';
  return card(
    'oh-payment',
    payee,
    el(
      'div',
      { class: 'oh-payment-top' },
      el('div', {}, el('h3', {}, payee), muted(sub)),
      amount(payment.amount, payment.currency),
    ),
    ...rest,
  );
}

/** "14:05" today, "Mon 14:05" within the week, else "5 Mar". A time without a zone is UTC. */
function clockOrDay(at: string | null, now: number): string | null {
  const utc = isoUtc(at);
  if (!utc) return null;
  const time = Date.parse(utc);
  const day = localDay(time);
  if (day === localDay(now)) return localTime(time);
  if (now - time >= 6 * DAY_MS) return dayAndMonth(day);
  return `${shortWeekdayName(day)} ${localTime(time)}`;
}
