/** What this Mac keeps of a company's To Pay: the last view, and what its own person did to each bill. */
import type { ConfirmationWay } from '#core/identity/payment-key';
import { currentPersonUid } from '#core/identity/session-store';
import { bestEffort, jsonSetting, textSetting } from '#core/store/settings';
import type { BillDetail } from '#shared/bills/detail';
import { nowIso } from '#shared/clock';
import type { ToPayView } from './records';

interface Act {
  at: string;
  via: ConfirmationWay | null;
  /** Another person may have used this Mac since. */
  person: string | null;
}

export interface BillActs {
  approved?: Act;
  paid?: Act;
  /** From when the bill's new payee can be paid, to the account that it had then. */
  payableAt?: string;
  payableTo?: string | null;
  /** Of which earlier payments somebody knew who approved it all the same. */
  approvedKnowing?: { person: string | null; told: readonly string[] };
  /** The account from which a payment was ordered, until the order is here. */
  ordering?: OrderedFrom | null;
}

export interface OrderedFrom {
  fromAccount?: string | null;
  bankMc?: number | null;
}

function actsSetting(primary: number, bill: string) {
  return bestEffort(jsonSetting<BillActs>(`topay:acts:${primary}:${bill}`));
}

/** The acts of the signed-in person. */
export function billActs(primary: number, bill: string): Omit<BillActs, 'ordering' | 'approvedKnowing'> {
  const { approved, paid, payableAt, payableTo } = actsSetting(primary, bill).get() ?? {};
  const own = (done?: Act) => (done?.person === currentPersonUid() ? done : undefined);
  return { approved: own(approved), paid: own(paid), payableAt, payableTo };
}

function addToActs(primary: number, bill: string, added: BillActs): void {
  const acts = actsSetting(primary, bill);
  acts.set({ ...acts.get(), ...added });
}

export function rememberAct(
  primary: number,
  bill: string,
  kind: 'approved' | 'paid',
  via: ConfirmationWay | null,
  at = nowIso(),
): void {
  addToActs(primary, bill, { [kind]: { at, via, person: currentPersonUid() } });
}

export function rememberTold(primary: number, bill: string, told: readonly string[]): void {
  if (told.length > 0) addToActs(primary, bill, { approvedKnowing: { person: currentPersonUid(), told } });
}

/** The earlier payments of which the signed-in person was told when they approved the bill. */
export function toldAtApproval(primary: number, bill: string): readonly string[] {
  const known = actsSetting(primary, bill).get()?.approvedKnowing;
  return known?.person === currentPersonUid() ? known.told : [];
}

export function rememberPayeeWait(primary: number, { bill, payee }: BillDetail, payableAt: string): void {
  addToActs(primary, bill, { payableAt, payableTo: payee.iban });
}

export function rememberOrdering(primary: number, bill: string, ordering: OrderedFrom | null): void {
  addToActs(primary, bill, { ordering });
}

export function orderedFrom(primary: number, bill: string): OrderedFrom | null {
  return actsSetting(primary, bill).get()?.ordering ?? null;
}

function noOrderSetting(primary: number, bill: string) {
  return bestEffort(textSetting(`topay:no-order:${primary}:${bill}`));
}

export function isWithoutOrder(primary: number, bill: string): boolean {
  return Boolean(noOrderSetting(primary, bill).get());
}

/** Somebody said that the bill is from no order, so none is proposed for it again. */
export function markWithoutOrder(primary: number, bill: string): void {
  noOrderSetting(primary, bill).set(nowIso());
}

/** A view shows what its viewer may see, down to the balances, so only the same viewer is shown it again. */
export function keptView(primary: number, viewer: string) {
  const setting = bestEffort(jsonSetting<{ viewer: string; view: ToPayView }>(`topay0250:view:${primary}`));
  return {
    get(): ToPayView | null {
      const kept = setting.get();
      return kept?.viewer === viewer ? kept.view : null;
    },
    set: (view: ToPayView) => setting.set({ viewer, view }),
  };
}
