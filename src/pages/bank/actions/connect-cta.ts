/** What stands in the place of the wallet and the ledger while nothing of the bank is known. */
import { Landmark } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { rosterRow } from '../chips/company';
import { controls, showInBody, showText } from '../frame/markup';
import { bankSignals } from '../signals';
import { bankState, watchCompany } from '../state';
import { isBodyPainted } from '../wallets/strip/body';
import { connectWords } from './words';

/**
 * Empties the body, reads what is known of the bank, and then offers the way to sign in. Each read
 * fails by itself into null, so the offer is still made with whatever else was learned.
 */
export async function showConnectCta(): Promise<void> {
  const id = bankState.currentManagedId;
  if (id === null) return;
  // Taken before the first read, so that a change of company during any of them is noticed.
  const isCurrent = watchCompany();
  showInBody(null);
  const [client, caps] = await Promise.all([
    rosterRow(id).catch(() => null),
    bridge.bankCapabilities(id).catch(() => null),
  ]);
  // Asked only when the capabilities are known and the bank is not entered through a portal. In
  // the other cases the words are chosen as if no keys were stored.
  const status = caps && caps.auth !== 'portal' ? await bridge.bankConnectorStatus(id).catch(() => null) : null;
  // The reads take time. Another company may be shown by now, or something else may have painted
  // the body, and this must not cover it.
  if (!isCurrent() || isBodyPainted()) return;
  const words = connectWords({ caps, hasKeys: status?.configured ?? false, bankUrl: client?.bank_url });
  const connect = button(words.action, { kind: 'primary', size: 'large', onClick: () => bankSignals().signInAsked() });
  // False in a view-only edition, which leaves the link out.
  const other = !isViewOnlyEdition() && linkButton('Another bank…', () => bankSignals().otherBankAsked());
  showInBody(
    emptyState({
      icon: Landmark,
      title: words.title,
      text: el('span', { class: 'bank-cta' }, words.explanation),
      actions: stack({ align: 'center', class: 'bank-cta' }, connect, other, words.betaNote && muted(words.betaNote)),
    }),
  );
  showText(controls().status, 'not connected');
}
