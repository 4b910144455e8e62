/** Where the network service keeps no card, a change goes into the company profile, which is then pushed. */
import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { companyBanks } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import type { Cancel } from '#shared/clock';
import { PROFILE_COLUMNS, PROFILE_PATH } from '#shared/company/card/paths';
import type { CardOp, CompanyCard } from '#shared/company/card/records';
import { SECOND_MS } from '#shared/days';
import { type JsonRecord, trimmedOrNull } from '#shared/values';
import { setCompanyField } from '../../profile/facts';
import { pushCompanyProfile } from '../../profile/push';
import { renamedLabel } from '../model/mirroring';
import { mirrorCard, relabel } from '../store/mirror';
import { localCard } from '../store/view';

const PUSH_DELAY_MS = 3 * SECOND_MS;

const pushTimers = perRun(() => new Map<number, Cancel>());

/** Why the profile cannot hold the op; null when it can. */
export function legacyRefusal(op: CardOp): string | null {
  if (op.kind === 'item') {
    return `Business addresses, more tax registrations and document details are kept on the new company card, which ${SERVICE_NAME} does not have yet — the rest of the card saves as before.`;
  }
  if (op.path === 'bank.details' || op.path === 'tax.tax_number') {
    return `Bank details and tax numbers are kept on the new company card, which ${SERVICE_NAME} does not have yet.`;
  }
  if (op.path === 'identity.date_of_birth' || op.path === 'identity.nationality') {
    return `Your date of birth and nationality are kept on the card on ${SERVICE_NAME}, which it does not have yet.`;
  }
  return null;
}

function rename(primary: number, oldName: string | null, newName: string): void {
  const banks = companyBanks(primary);
  for (const bank of banks) {
    // A label for which renamedLabel has no answer takes the bare new name only if the company has
    // a single bank. With two or more banks null is passed on, as one name would not tell them
    // apart.
    const label = renamedLabel(bank.label, oldName, newName) ?? (banks.length === 1 ? newName : null);
    if (relabel(bank, label)) markKeyringDirtyLazy('roster');
  }
}

function applyToProfile(primary: number, op: CardOp, shown: CompanyCard, opened: JsonRecord | null): void {
  // Item ops have no column in the profile. applyLegacy sorts them out beforehand through
  // legacyRefusal, and this check also narrows the type for the lines below.
  if (op.kind !== 'set') return;
  const value = trimmedOrNull(op.value);
  // The old name has to come from the card as shown before the change. An emptied name, null after
  // trimming, goes to its column but leaves the bank labels as they are.
  if (op.path === 'identity.display_name' && value) rename(primary, shown.identity.display_name, value);
  const column = PROFILE_COLUMNS.find((each) => PROFILE_PATH[each] === op.path);
  if (column) setCompanyField(primary, column, value, opened?.[op.path]);
}

function pushSoon(primary: number): void {
  // Each further change within three seconds replaces the waiting push, so a run of edits to one
  // company is pushed once.
  pushTimers().get(primary)?.();
  const push = () => pushCompanyProfile(primary);
  pushTimers().set(primary, backgroundAfter(PUSH_DELAY_MS, '[company-card] the profile push', push));
}

/** Throws the sentence of the first op that the profile cannot hold. Those before it stay written. */
export function applyLegacy(
  primary: number,
  ops: readonly CardOp[],
  shown: CompanyCard,
  opened: JsonRecord | null = null,
): void {
  // Only the ops before the first unfit one are written. Of a display name, a tax number and
  // another field, in this order, the display name is kept, the tax number gives the refusal and
  // the third is not written, though the profile might hold it.
  const unfit = ops.find(legacyRefusal);
  const fitting = unfit ? ops.slice(0, ops.indexOf(unfit)) : ops;
  for (const op of fitting) applyToProfile(primary, op, shown, opened);
  if (fitting.length > 0) {
    // localCard is called after the writes and set against the card shown before them, so this has
    // to follow the loop.
    mirrorCard(primary, localCard(primary), shown);
    pushSoon(primary);
  }
  const refusal = unfit && legacyRefusal(unfit);
  // Thrown last, so that the ops already written are mirrored and their push is planned before the
  // caller hears of the refusal.
  if (refusal) throw new Error(refusal);
}
