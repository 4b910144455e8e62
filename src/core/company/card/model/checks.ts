/** What a card cannot take, told before anything is queued. */
import { isLocked, isPersonalCard, itemKey, labelOf, onCard, sameValue, valueAt } from '#shared/company/card/paths';
import type { CardOp, CompanyCard, ItemOp, SetOp } from '#shared/company/card/records';
import { hasDayShape } from '#shared/days';
import { trimmedOrNull } from '#shared/values';
import { lockedWords, notWritableWords, VERIFIED_DOCUMENT_STAYS } from './answers';

function checkSet(card: CompanyCard, { path, value }: SetOp): string | null {
  // A locked field still takes the value it already has, so an edit that merely repeats it isn't
  // refused here.
  if (isLocked(card, path) && !sameValue(value, valueAt(card, path))) {
    return isPersonalCard(card)
      ? `${labelOf(path, card)} comes from your ID check and can’t be changed here. If it is wrong, write to Tolvik.`
      : lockedWords([path], card);
  }
  const typed = trimmedOrNull(value);
  // Clearing a field is fine except for the display name. The format checks below therefore see
  // only filled values.
  if (typed === null) {
    if (path !== 'identity.display_name') return null;
    return isPersonalCard(card) ? 'The card needs your full name.' : 'The company needs a display name.';
  }
  if (path === 'identity.nationality' && !/^[a-z]{2}$/i.test(typed)) return 'Nationality: two letters, e.g. HR.';
  return path === 'identity.date_of_birth' && !hasDayShape(typed) ? 'A date of birth, e.g. 1984-05-17.' : null;
}

function checkItem(card: CompanyCard, { list, ref, fields, delete: removes }: ItemOp): string | null {
  // New items have no ref yet and can't be locked.
  if (!ref || list === 'addresses.list' || !isLocked(card, itemKey(list, ref))) return null;
  if (list === 'documents') return VERIFIED_DOCUMENT_STAYS;
  // Choosing the primary is allowed on a locked item: `{ is_primary: true }` passes, but one more
  // field beside it, or a removal, is refused.
  const onlyChoosesPrimary = !removes && Object.keys(fields).every((field) => field === 'is_primary');
  return onlyChoosesPrimary ? null : lockedWords([itemKey(list, ref)], card);
}

function checkOp(card: CompanyCard, op: CardOp): string | null {
  const path = op.kind === 'set' ? op.path : op.list;
  if (!onCard(card, path)) return notWritableWords([path], card);
  return op.kind === 'set' ? checkSet(card, op) : checkItem(card, op);
}

/** The sentence for the first op that the card cannot take. */
export function checkOps(card: CompanyCard, ops: readonly CardOp[]): string | null {
  // Each op is checked against the card as given, not as earlier ops in the list would leave it.
  return ops.map((op) => checkOp(card, op)).find(Boolean) ?? null;
}
