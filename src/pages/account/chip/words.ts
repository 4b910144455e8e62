/*
 * Turns the sign-in and step-up statuses, and the answer of a company refresh, into the words a
 * person reads. The functions keep no state and call nothing that waits, so a caller asks again
 * whenever a status changes. Null is accepted for a missing status or answer and has wording or a
 * result of its own.
 */
import type { CompanyRefreshResult } from '#core/company/roster';
import type { SignInStatus } from '#core/sign-in/session';
import type { StepUpStatus } from '#core/sign-in/step-up';
import { hasLapsed, nameOrEmail } from '../identity/words';
import { clockTime } from '../times';

interface ChipWords {
  state: 'signed-out' | 'lapsed' | 'paused' | 'active';
  name: string;
  title: string;
  label: string;
}

/**
 * The first case that fits wins: no person, then a lapsed sign-in, then a paused step-up. An
 * expired sign-in with a paused step-up therefore reads as lapsed.
 */
export function chipWords(status: SignInStatus | null, stepUp: StepUpStatus | null): ChipWords {
  const person = status?.person;
  if (!person)
    return { state: 'signed-out', name: 'Not signed in', title: 'Sign in to Tolvik', label: 'Sign in to Tolvik' };
  const name = nameOrEmail(person) || 'Signed in';
  const named = { name, label: `Account: ${name}` };
  if (hasLapsed(status)) return { ...named, state: 'lapsed', title: 'Sign in again to sync' };
  if (stepUp?.relevant && stepUp.state === 'paused') {
    return { ...named, state: 'paused', title: 'Sync paused — Tolvik needs your authenticator code' };
  }
  return { ...named, state: 'active', title: `${person.name ?? ''} · Tolvik UID ${person.uid}` };
}

export function stepUpEntry(stepUp: StepUpStatus | null, byPasskey: boolean): { label: string; hint?: string } | null {
  // Null means there is nothing to offer.
  if (!stepUp?.relevant || stepUp.state === 'ok') return null;
  return {
    label: stepUp.state === 'paused' && !byPasskey ? 'Enter my code…' : 'Renew Tolvik admin access…',
    hint: stepUp.until ? `ends ${clockTime(stepUp.until)}` : undefined,
  };
}

/** Banks are set up by the maker, whatever the screen that added the entry calls it. */
export function extraLabel(label: string): string {
  return label === 'Add a bank account…' ? 'Ask Tolvik to add a bank…' : label;
}

export function refreshWords(answer: Pick<CompanyRefreshResult, 'ok' | 'error' | 'added' | 'frozen'> | null): string {
  if (!answer) return 'Could not refresh — try again';
  const { ok, error, added, frozen } = answer;
  if (!ok) return error || 'Could not refresh';
  // An answer that is ok may still carry an error, which is shown here only if no company was
  // added or frozen.
  if (!added && !frozen) return error || 'Your companies are up to date';
  // With 2 added and 1 frozen: "Companies updated — 2 new · 1 no longer shared".
  return `Companies updated — ${added} new${frozen ? ` · ${frozen} no longer shared` : ''}`;
}
