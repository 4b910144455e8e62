/** The page's copy of what the core knows about personal accounts. */
import { bridge } from '#pages/kit/bridge';
import { listeners } from '#pages/kit/listeners';
import { type PersonalState, type PersonalSummary, summaryOfAccount, tabsOfAccount } from '#shared/personal-account';

let state: PersonalState = { on: false, mine: null, accounts: {}, summaries: {}, byMc: {} };
const personalListeners = listeners();

export const onPersonal = personalListeners.add;

/** Follows the core from now on, and answers once the first read is done. */
export function initPersonalState(): Promise<void> {
  bridge.onPersonalChanged(keep);
  return reloadPersonalState();
}

/** A read that fails keeps what was known. */
export async function reloadPersonalState(): Promise<void> {
  keep(await bridge.personalState().catch(() => state));
}

function keep(next: PersonalState): void {
  state = next;
  personalListeners.tell();
}

export function personalState(): PersonalState {
  return state;
}

export function personalOn(): boolean {
  return state.on;
}

/** The person's own personal account, once it is on this Mac. */
export function myPersonalCompany(): number | null {
  const [mcId] = Object.entries(state.byMc).find(([, uid]) => uid === state.mine?.uid) ?? [];
  return mcId ? Number(mcId) : null;
}

/** Null until the account has been read. */
export function personalSummaryOf(company: number | null): PersonalSummary | null {
  const uid = company === null ? undefined : state.byMc[company];
  return uid ? summaryOfAccount(state, uid) : null;
}

export function personalTabsOf(company: number | null): string[] | null {
  const uid = company === null ? undefined : state.byMc[company];
  return uid ? tabsOfAccount(state, uid) : null;
}
