/*
 * Paints the tab's title and holder line from `bankState`, and loads the holder's identity, which
 * is stored together with the id it belongs to.
 */
import { bridge } from '#pages/kit/bridge';
import { panelHolderName } from '../holder-name';
import { bankState, inScopeId } from '../state';
import { controls } from './markup';

export function paintBankHead(): void {
  const { name, holder } = controls();
  name.textContent = bankState.companyLabel || 'Banking';
  name.title = bankState.companyLabel;
  holder.textContent = `Account holder · ${panelHolderName()}`;
  holder.hidden = bankState.currentClientMeta === null;
}

export async function loadHolderIdentity(id: number, force = false): Promise<void> {
  if (!force && bankState.holderIdentity && bankState.holderIdentityFor === id) return;
  const identity = await bridge.bankHolderIdentity(id).catch(() => undefined);
  // A failed read arrives as undefined and keeps the earlier identity; an answer for a company
  // left meanwhile is dropped.
  if (identity === undefined || !inScopeId(id)) return;
  bankState.holderIdentity = identity;
  bankState.holderIdentityFor = id;
  paintBankHead();
}
