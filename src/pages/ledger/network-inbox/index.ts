/** The network tools over the ledger: the pill that says how the sync stands, and the inbox of what others did. */

import type { NetworkEvent } from '#core/reconcile/events/record';
import type { NetworkStatus } from '#core/sync/annotation-sync';
import { bankState, watchCompany } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { linkButton, runAction } from '#pages/kit/button';
import { el, fill, flag } from '#pages/kit/el';
import { disclosure } from '#pages/kit/list';
import { closePopover, isPopoverOpen, openPopover } from '#pages/kit/popover';
import { emptyState, failedState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { currentSyncLog } from '#pages/sync/feed';
import { lineText, syncLogWords } from '#pages/sync/status-words';
import { SERVICE_NAME } from '#shared/addresses';
import { uniqueBy } from '#shared/collections';
import { refreshNoteCounts } from '../documentation';
import { focusTransactionIn } from '../focus';
import { agoOf, type InboxEntry, inboxEntries, isSystemEvent, isUnread, sentenceOf } from './entries';
import { type PillWords, pillWords } from './pill-words';
import './network-inbox.css';

/**
 * How many of the latest events are read for the inbox, whether read or unread.
 */
const EVENTS_SHOWN = 40;
/**
 * Ceiling for the second read, which asks for unread events alone, so that older unread ones are
 * found behind the newest 40.
 */
const MOST_UNREAD = 200;

/**
 * The status the pill was last drawn from. The empty inbox reads it to choose its wording; while
 * it is still null, the inbox says the account is not connected.
 */
let lastNetStatus: NetworkStatus | null = null;
/** The company whose inbox opens once its ledger is on screen. */
let awaited: number | null = null;

/** The tools are out of the page while the ledger shows a failure, and must still be current when they come back. */
function tool(id: string): HTMLElement | null {
  // Searches inside the held tools element and not the document, so a detached pill is still found
  // and updated. Gives null while no tools have been built.
  return bankState.ledgerTools?.querySelector(`#${id}`) ?? null;
}

/**
 * The sync log speaks for the pill only when it is enabled, its state is not off and the network
 * is configured. In any other case the words come from the network status alone.
 */
function wordsFor(status: NetworkStatus): PillWords {
  const log = currentSyncLog();
  if (!log?.enabled || log.state === 'off' || !status.configured) return pillWords(status);
  const words = syncLogWords(log);
  // Only ok and busy keep their tone; whatever else the log reports is drawn as a warning. The
  // title loses one closing full stop before the next sentence is added, so "Up to date." becomes
  // "Up to date. Click to check now." and not "Up to date.. Click".
  return {
    tone: words.dot === 'ok' || words.dot === 'busy' ? words.dot : 'warn',
    text: lineText(words) || 'Network',
    title: `${words.title.replace(/\.$/, '')}. Click to check now.`,
  };
}

/**
 * Draws the pill and the unread badge, then opens the inbox if showInboxOf asked for it. A failed
 * read, or a change of company during the read, leaves the tools as they were.
 */
export async function refreshNetworkPill(): Promise<void> {
  const { company } = bankState.scope;
  if (company === null) return;
  // Taken before the first await: the answer belongs to this company and must not be drawn over
  // the tools of another.
  const isCurrent = watchCompany();
  const status = await bridge.networkStatus(company).catch(() => null);
  const pill = tool('bank-netsync');
  if (!status || !pill || !isCurrent()) return;
  lastNetStatus = status;
  const { tone, text, title } = wordsFor(status);
  pill.title = title;
  pill.dataset.tone = tone;
  fill(pill, el('span', { class: 'k-dot' }), el('span', { class: 'k-button-label k-truncate' }, text));
  const badge = tool('bank-inbox-badge');
  badge?.replaceChildren(String(status.unread));
  badge?.toggleAttribute('hidden', status.unread === 0);
  const inbox = tool('bank-inbox');
  if (awaited !== company || !inbox) return;
  // Cleared before opening, so that a later refresh does not open the inbox a second time. A
  // request for another company stays in place until a refresh for that one gets this far.
  awaited = null;
  await openInbox(inbox);
}

/**
 * The refresh started here serves the case where the company is already on screen. Otherwise the
 * request waits in awaited for the refresh that runs once its ledger is there.
 */
export function showInboxOf(company: number): void {
  awaited = company;
  void refreshNetworkPill();
}

/**
 * Note counts are refreshed for each id in the scope, not just for the company, and side by side
 * with the pill.
 */
async function refreshPillAndNotes(): Promise<void> {
  await Promise.all([refreshNetworkPill(), ...bankState.scope.ids.map(refreshNoteCounts)]);
}

export async function syncNetworkNow(): Promise<void> {
  const { company } = bankState.scope;
  if (company === null) return;
  // The pill says what went wrong.
  await bridge.networkSyncNow(company).catch(() => undefined);
  // Runs after a failed sync too, since this refresh is what brings the error to the pill.
  await refreshPillAndNotes();
}

/**
 * Marks one event as read, goes to what it is about, then refreshes the counts. A failure to mark
 * it is swallowed, so the reader still gets where they were going.
 */
async function follow(company: number, { event, transaction }: InboxEntry): Promise<void> {
  const isCurrent = watchCompany();
  closePopover();
  await bridge.networkEventsMarkRead(company, [event.seq]).catch(() => undefined);
  if (transaction) focusTransactionIn(transaction.mcId, transaction.transferId);
  else if (event.receipt?.invoiceId && isCurrent()) openInShell('documents', company);
  await refreshPillAndNotes();
}

function entryButton(company: number, entry: InboxEntry): HTMLElement {
  const { who, what, body, outcome, when, unread, quiet } = entry;
  // The unread state is given twice: as a data attribute for styling and as hidden text for screen
  // readers, which get nothing from the attribute.
  const control = el(
    'button',
    { type: 'button', class: 'inbox-entry', 'data-unread': flag(unread), 'data-quiet': flag(quiet) },
    el('span', {}, unread && el('span', { class: 'sr-only' }, 'Unread: '), strong(who), ` ${what}`),
    body && muted(body),
    outcome && muted(outcome),
    el('span', { class: 'inbox-when' }, when),
  );
  control.addEventListener('click', () => runAction(control, () => follow(company, entry)));
  return control;
}

/**
 * Folds the system events into one closed-up section whose heading carries their count, one line
 * for each event.
 */
function behindTheScenes(events: readonly NetworkEvent[]): HTMLElement {
  const lines = events.map((event) =>
    el('div', { class: 'inbox-system' }, muted(sentenceOf(event)), el('span', { class: 'inbox-when' }, agoOf(event))),
  );
  return disclosure({ summary: `Behind the scenes · ${events.length}` }, lines);
}

function emptyInbox(): HTMLElement {
  const text = lastNetStatus?.configured
    ? `Nothing from the network yet. Notes, documents and Mossbinder receipts added on a Lanternwick, in Mossbinder or on ${SERVICE_NAME} will appear here.`
    : `Connect this account to ${SERVICE_NAME} to receive updates here.`;
  return emptyState({ text, compact: true });
}

/** The newest, and what people wrote that is still unread, however much has come since. */
async function readEvents(company: number): Promise<NetworkEvent[]> {
  // The two reads overlap: an unread event among the newest 40 comes back in both, and joining by
  // seq leaves it in the list once. The second answer is filtered again with isUnread, because the
  // inbox's own idea of unread decides which older events are added.
  const [newest, unread] = await Promise.all([
    bridge.networkEvents(company, { limit: EVENTS_SHOWN }),
    bridge.networkEvents(company, { unreadOnly: true, limit: MOST_UNREAD }),
  ]);
  return uniqueBy([...newest, ...unread.filter(isUnread)], ({ seq }) => seq);
}

/**
 * Reads first and opens afterwards, so the popover appears with its content. If it is already open
 * at this anchor, it is closed and then opened again with fresh events.
 */
export async function openInbox(anchor: HTMLElement): Promise<void> {
  const { company } = bankState.scope;
  if (isPopoverOpen(anchor)) closePopover();
  if (company === null) return;
  const isCurrent = watchCompany();
  const read = await readEvents(company).catch(() => null);
  // The button may have been removed or the company changed during the read, and then there is
  // nothing left to attach the popover to.
  if (!anchor.isConnected || !isCurrent()) return;
  // The null in read is kept apart from an empty list: null shows the failure with a retry, an
  // empty list shows the text for an empty inbox.
  const events = read ?? [];
  const system = events.filter(isSystemEvent);
  // A failure is not caught here, unlike in follow: the popover then stays open and the counts are
  // not refreshed.
  const markAllRead = async () => {
    await bridge.networkEventsMarkRead(company, 'all');
    closePopover();
    await refreshPillAndNotes();
  };
  const content = [
    el(
      'div',
      { class: 'inbox-head' },
      strong('Network activity'),
      events.some(isUnread) && linkButton('Mark all read', markAllRead),
    ),
    !read && failedState('The activity could not be read.', { onRetry: () => openInbox(anchor) }),
    read?.length === 0 && emptyInbox(),
    ...inboxEntries(events, company).map((entry) => entryButton(company, entry)),
    system.length > 0 && behindTheScenes(system),
  ];
  openPopover(anchor, content, { label: 'Network activity', align: 'end', attributes: { id: 'inbox-menu' } });
}
