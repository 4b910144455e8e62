/** What the Sync centre says and offers. */
import type { SyncAllState } from '#core/sync/refresh/sync-all';
import { SERVICE_NAME } from '#shared/addresses';
import { bankPhrase } from '#shared/bank-kinds';
import { unique } from '#shared/collections';
import type { ManagedClient } from '#shared/managed-client';
import type { Need, PlainCompany } from '../company-words';

/** The companies of each section. Of those that need the person, the one on screen comes first. */
export function sectionsOf(companies: PlainCompany[], focusMcId: number | null) {
  // Gives 1 or 0 so that the sort below can subtract. The sort is stable, so the companies that
  // are not on screen keep the order they came in, and it works on the filtered copy, not on the
  // caller's array.
  const isFocused = ({ accounts }: PlainCompany) => Number(accounts.some(({ mcId }) => mcId === focusMcId));
  // Only companies without needs are divided by `upToDate`, so each company lands in exactly one
  // section.
  const quiet = companies.filter(({ needs }) => needs.length === 0);
  return {
    needing: companies.filter(({ needs }) => needs.length > 0).sort((a, b) => isFocused(b) - isFocused(a)),
    onItsWay: quiet.filter(({ upToDate }) => !upToDate),
    current: quiet.filter(({ upToDate }) => upToDate),
  };
}

/** The need that a company's button mends. An old bank that is still signed in only has to be refreshed. */
export function actingNeed({ needs, accounts }: PlainCompany): { need: Need; live: boolean } | null {
  const isLive = (need: Need) => accounts.some(({ mcId, live }) => mcId === need.mcId && live);
  const asked = needs.find(({ action }) => action);
  if (asked) return { need: asked, live: isLive(asked) };
  const old = needs.find((need) => need.kind === 'bank_old' && isLive(need));
  return old ? { need: { ...old, action: 'sign_in_bank' }, live: true } : null;
}

/**
 * The cases follow those in `SyncCentre.mend`, so a new action has to be added in both, or it will
 * be labelled and handled as an account sign-in.
 */
export function needLabel({ action, bank }: Need, live: boolean): string {
  if (action === 'ask_tolvik_add') return 'Ask Tolvik to add it';
  if (action !== 'sign_in_bank') return 'Sign in';
  if (bank) return live ? `Refresh ${bankPhrase(bank)}` : `Sign in to ${bankPhrase(bank)}`;
  return live ? 'Refresh in Banking' : 'Sign in to the bank';
}

export function refreshButtonWords(companies: PlainCompany[], isRefreshing: boolean, syncAll: SyncAllState | null) {
  // A bank can be asked when its own record is signed in here and not held elsewhere. The title
  // names these banks, and without any the button is disabled.
  const askable = companies.flatMap(({ accounts, banks }) =>
    banks.filter((bank) => accounts.some(({ mcId, live, elsewhere }) => mcId === bank.mcId && live && !elsewhere)),
  );
  // A run that has finished counts as none, so its old figures do not keep the button busy.
  const run = syncAll?.running ? syncAll : null;
  const isRunning = isRefreshing || run !== null;
  // The count is added only once the run knows its total: 2 done of 5 gives “Asking the banks… 2
  // of 5”, a total of 0 gives the words alone.
  const asking = run?.total ? `Asking the banks… ${run.done} of ${run.total}` : 'Asking the banks…';
  return {
    label: isRunning ? asking : 'Refresh the banks on this Mac',
    disabled: isRunning || askable.length === 0,
    title:
      askable.length > 0
        ? `Asks ${unique(askable.map(({ name }) => name ?? 'the bank')).join(', ')} now — one bank at a time`
        : 'No bank is signed in on this Mac — sign in from a company’s Bank',
  };
}

/**
 * Companies that failed are taken off `done`: with 5 done of 5 and 1 failed it says “4 of 5 in
 * step” and names that one. At most two names are written out, though the figure takes off all
 * that failed.
 */
export function refreshOutcome({ done, total, results }: SyncAllState): string {
  const failed = results.filter(({ ok }) => !ok).map(({ label }) => label);
  if (failed.length === 0) return `All ${total} in step — the banks on this Mac answered`;
  return `${done - failed.length} of ${total} in step · ${failed.slice(0, 2).join(', ')} did not answer`;
}

/**
 * The two lines about the company appear only when the roster knows them, so an unknown client
 * still gives a complete mail.
 */
export function addRequest(label: string, client: ManagedClient | undefined): { subject: string; body: string } {
  const lines = [
    'Hello Tolvik,',
    '',
    `${label} is only on my Mac — please add it on ${SERVICE_NAME} so my team and the owner can see it.`,
    ...(client?.legal_name ? [`Legal name: ${client.legal_name}`] : []),
    ...(client?.registration_number ? [`Registration: ${client.registration_number}`] : []),
    '',
    'Thank you',
  ];
  return { subject: `Please add ${label} to ${SERVICE_NAME}`, body: lines.join('\n') };
}
