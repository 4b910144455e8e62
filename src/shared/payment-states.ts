/** The states that a payment passes through in the sync log, and how the app's own statuses map onto them. */
import { isOneOf, oneOf, parseJson, record } from './values';

export const PAY_STATES = ['draft', 'approved', 'sent', 'posted', 'failed', 'cancelled'] as const;
export type PayState = (typeof PAY_STATES)[number];

const TERMINAL: readonly PayState[] = ['failed', 'cancelled'];

export const APP_PAY_STATUSES = [
  'draft',
  'pending',
  'awaiting_owner',
  'awaiting_bank',
  'scheduled',
  'executed',
  'posted',
  'failed',
  'cancelled',
] as const;
export type AppPayStatus = (typeof APP_PAY_STATUSES)[number];

const PAY_STATE_OF: Record<AppPayStatus, PayState> = {
  draft: 'draft',
  awaiting_owner: 'draft',
  pending: 'approved',
  awaiting_bank: 'approved',
  scheduled: 'approved',
  executed: 'sent',
  posted: 'posted',
  failed: 'failed',
  cancelled: 'cancelled',
};

const APP_STATUS_OF: Record<PayState, AppPayStatus> = {
  draft: 'draft',
  approved: 'pending',
  sent: 'executed',
  posted: 'posted',
  failed: 'failed',
  cancelled: 'cancelled',
};

/** The owner, whom the operator asked about a payment, can still decide on one that stands so. */
export const OPEN_APPROVALS = ['waiting', 'question', 'changed'] as const;

export type MachineStep = { ok: true; why: null } | { ok: false; why: string };

export function isPayState(value: unknown): value is PayState {
  return isOneOf(value, PAY_STATES);
}

export function isAppPayStatus(value: unknown): value is AppPayStatus {
  return isOneOf(value, APP_PAY_STATUSES);
}

/** Whether the bank has taken the payment. */
export function isSent(status: AppPayStatus): boolean {
  return status === 'executed' || status === 'posted';
}

export function isLivePayState(state: PayState): boolean {
  return !TERMINAL.includes(state);
}

export function payStateRank(state: PayState): number {
  return PAY_STATES.indexOf(state);
}

/** The state of an app status. A state stands for itself. */
export function rowPayState(status: unknown): PayState | null {
  return isAppPayStatus(status) ? PAY_STATE_OF[status] : oneOf(status, PAY_STATES);
}

/** `rowPayState`, except that a live state never falls below a live floor. */
export function payStateOf(status: unknown, { floor }: { floor?: string | null } = {}): PayState | null {
  const state = rowPayState(status);
  if (!state || !isPayState(floor) || !isLivePayState(state) || !isLivePayState(floor)) return state;
  return payStateRank(floor) > payStateRank(state) ? floor : state;
}

export function appStatusOfBody(body: unknown): AppPayStatus | null {
  const { app_status, status, state } = record(body);
  return [app_status, status, state].find(isAppPayStatus) ?? (isPayState(state) ? APP_STATUS_OF[state] : null);
}

export function machineStateOfBody(body: unknown, floor: string | null = null): PayState | null {
  return oneOf(record(body).state, PAY_STATES) ?? payStateOf(appStatusOfBody(body), { floor });
}

export function storedPayState(json: string | null | undefined): PayState | null {
  return machineStateOfBody(parseJson(json));
}

export function payState(row: { status: string | null }, floor: string | null = null): PayState | null {
  return payStateOf(row.status, { floor });
}

/** The two fields by which a `pay` entry says where the payment stands. */
export function payEntryState(
  row: { status: string | null },
  floor: string | null = null,
): { state: PayState | null; app_status: string } {
  return { state: payState(row, floor), app_status: row.status ?? '' };
}

/** Whether an object of a state-machine type may move so: forwards, perhaps skipping states, or to an end. */
export function machineStep(
  states: readonly string[],
  from: string | null | undefined,
  to: string | null | undefined,
  terminal: readonly string[] = TERMINAL,
): MachineStep {
  const why = refusalOfStep(states, from ?? null, to ?? null, terminal);
  return why === null ? { ok: true, why } : { ok: false, why };
}

function refusalOfStep(
  states: readonly string[],
  from: string | null,
  to: string | null,
  terminal: readonly string[],
): string | null {
  if (!to || !states.includes(to)) return `unknown state ${to}`;
  if (!from) return null;
  if (terminal.includes(from) && from !== to) return `nothing follows ${from}`;
  if (terminal.includes(to)) return from === 'posted' ? `a posted order cannot become ${to}` : null;
  return states.indexOf(to) < states.indexOf(from) ? `state ${to} is behind ${from}` : null;
}
