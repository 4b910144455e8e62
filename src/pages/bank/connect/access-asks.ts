/** The person's iPhone may ask for this Mac's access to an API bank. Its asks stand above the bank chips. */

import { Smartphone } from 'lucide';
import type { BankAccessAsk } from '#core/bank/access/watcher';
import { orNull, orRefusal, refusalWords } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { toast } from '#pages/kit/toast';
import { getRoute, onRoute } from '#pages/navigation/routes';
import { SERVICE_NAME } from '#shared/addresses';
import './connect.css';

/**
 * Id of the section that holds the rows. paintAsks looks it up on each paint, so a section already
 * on the page is reused and a new one is placed only when none is found.
 */
const SLOT_ID = 'bank-access-asks';

/** Null until the core has been told: before a reload, this window may have been watching. */
let isWatching: boolean | null = null;
/**
 * The list behind the rows now on screen. It is kept so that a repaint after a send needs no new
 * question to the core.
 */
let shown: readonly BankAccessAsk[] = [];
/** The grants whose sending is under way. */
const sending = new Set<string>();

/** The core asks the network service only while a Bank tab is in sight. */
export function installBankAccessAsks(): void {
  // Runs on a route change, on a visibility change and once at install, which covers a window that
  // already stands on a Bank tab.
  const follow = () => {
    const { module, mcId } = getRoute();
    void setWatching(module === 'bank' && mcId !== null && !document.hidden);
  };
  bridge.onBankAccessChanged(paintAsks);
  onRoute(follow);
  document.addEventListener('visibilitychange', follow);
  follow();
}

async function setWatching(on: boolean): Promise<void> {
  // Null equals neither true nor false, so the first call gets through even when it says false,
  // and the core learns the state of this window.
  if (on === isWatching) return;
  // Set before the await. If the person leaves the tab while the answer is on its way, paintAsks
  // already reads false and drops the late list. A failed call counts as no asks.
  isWatching = on;
  paintAsks((await orNull(bridge.bankAccessWatch(on))) ?? []);
}

function paintAsks(asks: readonly BankAccessAsk[]): void {
  shown = isWatching ? asks : [];
  // Without bank chips on the page there is no place for the section: the list is remembered, but
  // nothing is drawn.
  const region = document.getElementById(SLOT_ID) ?? placeRegion();
  if (!region) return;
  fill(region, shown.map(askRow));
  region.hidden = shown.length === 0;
}

function placeRegion(): HTMLElement | null {
  const chips = document.getElementById('bank-chips');
  if (!chips) return null;
  const region = el('section', { id: SLOT_ID, 'aria-label': 'Bank access asked by your iPhone' });
  chips.before(region);
  return region;
}

function askWords({ device, kind, company }: BankAccessAsk): string {
  return `${device || 'Your iPhone'} asks for ${kind === 'wise' ? 'Wise' : 'Revolut'} access for ${company}`;
}

function askRow(ask: BankAccessAsk): HTMLElement {
  const { bank, canSend, why, grantId } = ask;
  return banner({
    tone: 'accent',
    icon: Smartphone,
    title: askWords(ask),
    text: canSend
      ? `Send this Mac’s ${bank} access to it with Touch ID. It is sealed for that iPhone only — ${SERVICE_NAME} can’t read it.`
      : why || `This Mac can’t send ${bank} access.`,
    actions: [
      button('Not now', { onClick: () => decline(ask) }),
      button('Send', { kind: 'primary', disabled: !canSend || sending.has(grantId), onClick: () => send(ask) }),
    ],
  });
}

async function send({ grantId, bank }: BankAccessAsk): Promise<void> {
  // A change pushed by the core may rebuild the rows during the send. The id in this set keeps the
  // new Send button disabled.
  sending.add(grantId);
  const answer = await orRefusal(bridge.bankAccessSend(grantId));
  sending.delete(grantId);
  // Paints the current list, which may have changed since the click. A row that is still in it
  // gets its button back if it can send.
  paintAsks(shown);
  if (answer.ok) toast(`${bank} access sent to your iPhone — it asks you there to finish`);
  else tellFailure(answer);
}

async function decline({ grantId }: BankAccessAsk): Promise<void> {
  // Success paints nothing here: the row stays until a new list without it is painted.
  const answer = await orRefusal(bridge.bankAccessDecline(grantId));
  if (!answer.ok) tellFailure(answer);
}

function tellFailure(answer: { error: string }): void {
  // A refusal may come without words, and then nothing is shown.
  const words = refusalWords(answer);
  if (words) toast(words, { tone: 'error' });
}
