/** The strip that tells what happened since the person last looked, and the stamp that remembers when that was. */

import type { HomeExtra } from '#core/homes/records';
import { getStatus, isOwnPage } from '#pages/account/identity';
import { el } from '#pages/kit/el';
import { readStored, writeStored } from '#pages/kit/storage';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { currentSyncLog } from '#pages/sync/feed';
import { nowIso } from '#shared/clock';
import type { AppFlavor } from '#shared/edition';
import { type SincePart, seenSince, seenWhen, sinceParts } from '../rules/since';
import { openOwnersPayments } from './payments';

const STAMP_KEY = 'home.lastSeen.v1.';

const SINCE_DOT: Record<SincePart['key'], 'in' | 'out' | 'ok' | 'rose'> = {
  in: 'in',
  out: 'out',
  docs: 'ok',
  receipts: 'rose',
  decisions: 'rose',
};

interface SinceCompany {
  mcId: number;
  extra?: Pick<HomeExtra, 'since'> | null;
}

/** What this run of the page has settled, by the key of the stamp. */
const thisRun = new Map<string, string>();

/** From when to count. Null when the person was shown no home of this edition before this run of the page. */
export function lastSeen(flavor: AppFlavor): string | null {
  // Whoever has just signed in has looked only once the page is theirs.
  if (!isOwnPage()) return null;
  // Each person's own, since colleagues may share a Mac.
  const key = `${STAMP_KEY}${flavor} ${getStatus()?.person?.uid}`;
  const seen = seenSince(readStored(key), thisRun.get(key) ?? null, nowIso());
  thisRun.set(key, seen.thisRun);
  if (seen.store) writeStored(key, seen.store);
  return seen.since;
}

export function sinceStrip(when: string, parts: readonly SincePart[], onPart: (part: SincePart) => void): HTMLElement {
  const buttons = parts.map((part) => {
    const control = el(
      'button',
      { type: 'button' },
      el('i', { class: 'k-dot', 'data-dot': SINCE_DOT[part.key] }),
      part.text,
    );
    control.addEventListener('click', () => onPart(part));
    return control;
  });
  const couldHear = currentSyncLog()?.online ?? navigator.onLine;
  const nothing = couldHear
    ? 'Nothing new — no money in or out, no document read, nothing from the crew or the owners'
    : 'Nothing has reached this Mac since';
  return el(
    'nav',
    { class: 'rh-since', 'aria-label': 'Since you last looked' },
    el('span', { class: 'rh-eb' }, `SINCE YOU LAST LOOKED · ${when.toUpperCase()}`),
    parts.length > 0 ? buttons : el('span', { class: 'k-muted' }, nothing),
  );
}

/** Null when there is nothing to count from. */
export function sinceSlot(
  since: string | null,
  companies: readonly SinceCompany[],
  main: string | null,
  now: number,
): HTMLElement | null {
  if (since === null) return null;
  const parts = sinceParts(
    companies.map(({ extra }) => extra?.since),
    main,
  );
  return sinceStrip(seenWhen(since, now), parts, ({ key, top }) => {
    const company = companies[top] ?? companies[0];
    if (company) openPart(key, company.mcId);
  });
}

function openPart(key: SincePart['key'], mcId: number): void {
  if (key === 'in' || key === 'out') openBanking(mcId);
  else if (key === 'decisions') void openOwnersPayments(mcId);
  else navigate({ mcId, module: 'documents', params: { tab: key === 'docs' ? 'library' : 'reconcile' } });
}
