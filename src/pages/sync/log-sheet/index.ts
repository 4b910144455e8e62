/** The sync log as the person can act on it: the changes that were refused, and every company's state. */
import type { LostEntry, RefusedEntry, SyncLogCompany, SyncLogStatus } from '#core/sync/status/record';
import { bridge } from '#pages/kit/bridge';
import { button, pressedOnce } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { section } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { listRow } from '#pages/kit/list';
import { skeletonRows } from '#pages/kit/progress';
import { repaint } from '#pages/kit/redraw/repaint';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { failedState } from '#pages/kit/states';
import { muted, toned } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { formatCount } from '#shared/written-money';
import { refusedReason, refusedTitle } from '../change-words';
import { lostLines, lostTitle, typedLines } from '../lost-words';
import { framedRows, keyed, openSyncSheet } from '../sheet';
import { lineText, syncLogWords } from '../status-words';
import { clock } from '../time-words';
import { companyLine, hasProblem, letGoQuestion, problemsFirst, refusedHeading } from './words';

/** Shows the status that a call answers. What went wrong is told by the next status, not by an error. */
type Show = (call: Promise<SyncLogStatus>) => Promise<void>;

/**
 * Every button's call goes through show, and its answer is drawn by the same paint that handles
 * the first read and later change events. The sheet therefore keeps no status of its own.
 */
export function openSyncLogSheet(): void {
  // A failed call leaves the sheet as it was drawn. The returned promise still resolves, so the
  // button's handler ends normally.
  const show: Show = (call) => call.then(paint, () => undefined);
  const sheet = openSyncSheet({
    lede: `What you change goes to ${SERVICE_NAME}, and what your team changes comes here — each change is checked before it is used.`,
    footNote: `${SERVICE_NAME} is asked every 15 seconds while a window is open; the bank only when you ask.`,
    action: button('Check now', { kind: 'primary', onClick: () => show(bridge.syncLogNow(null)) }),
  });

  // Drawn apart, so that a company which was just checked doesn't take away a change's button while it is pressed.
  const [lost, refused, companies] = [part(), part(), part()];

  function paint(status: SyncLogStatus): void {
    repaint(
      sheet.summary,
      el('span', {}, status.enabled ? lineText(syncLogWords(status)) : 'Sharing is off'),
      status.registryBehind && chip(`${SERVICE_NAME} knows newer kinds of change — update the app`, 'warn'),
    );
    // The first status replaces the skeleton or the failed state with the three parts. Later ones
    // find them attached and repaint only their contents, which keeps the parts themselves in
    // place.
    if (!companies.isConnected) sheet.body.replaceChildren(lost, refused, companies);
    // With no entries this passes false in place of a section, so an earlier list doesn't linger
    // after its last change is settled.
    repaint(lost, status.lostEntries.length > 0 && lostSection(status.lostEntries, show));
    repaint(refused, status.refusedEntries.length > 0 && refusedSection(status, show));
    repaint(companies, companiesSection(status.companies, show));
  }
  // Only this first read shows a failure in the body, as there is nothing else to show yet. Retry
  // runs the same function again, and its success goes through paint.
  function readFirst(): Promise<void> {
    return bridge
      .syncLogStatus()
      .then(paint, (error) => repaint(sheet.body, failedState(error, { onRetry: readFirst })));
  }

  repaint(sheet.body, skeletonRows(3));
  void readFirst();
  // Ties the subscription to the sheet's signal, so that it lasts no longer than the sheet.
  until(sheet.signal, bridge.onSyncLogChanged(paint));
}

function part(): HTMLElement {
  return el('div', { class: 'sync-part' });
}

/**
 * The key joins the action and the entry's id, as in "again:12", so buttons with the same label
 * can be told apart.
 */
function smallButton(label: string, key: string, onClick: () => Promise<void>, kind?: 'quiet'): HTMLButtonElement {
  return button(label, { size: 'small', kind, onClick, attributes: { 'data-key': key } });
}

function letGoButton(key: string, letGo: () => Promise<void>): HTMLElement {
  return pressedOnce(smallButton('Let it go', key, letGo, 'quiet'));
}

function changeRow(title: string, lines: readonly string[], sendAgain: HTMLElement, letGo: HTMLElement): HTMLElement {
  const subtitle = el(
    'span',
    { class: 'sync-lines' },
    lines.map((line) => el('span', {}, line)),
  );
  return listRow({ title, subtitle, wrap: true, end: [sendAgain, letGo] });
}

/** Only this call tells why a change cannot be made any more, as one of an approved month's pay. */
function sendLostAgain(id: number, show: Show): Promise<void> {
  const call = bridge.syncLostAgain(id);
  // Two handlers share one call: this one shows the reason, while show paints the answer or
  // swallows the same failure. Calling the bridge again in show would send the change twice.
  call.catch(toastError);
  return show(call);
}

function lostSection(entries: readonly LostEntry[], show: Show): HTMLElement {
  const rows = entries.map((entry) => {
    // The time is worked out when the row is drawn; if clock gives no words, the line reads
    // "Changed just now".
    const lines = [...lostLines(entry), `Changed ${clock(entry.at, now()) ?? 'just now'}`];
    return changeRow(
      lostTitle(entry),
      lines,
      smallButton('Send again', `again:${entry.id}`, () => sendLostAgain(entry.id, show)),
      letGoButton(`let:${entry.id}`, () => show(bridge.syncLostDrop(entry.id))),
    );
  });
  const title = toned('warn', `Somebody else was first · ${formatCount(entries.length)}`);
  const subtitle = 'Send again puts back only what you changed there. The rest stays as it is.';
  return section({ title, subtitle }, framedRows(rows));
}

function refusedSection(status: SyncLogStatus, show: Show): HTMLElement {
  const { title, more, total } = refusedHeading(status);
  // Nothing is dropped until the question is confirmed. A single row's "Let it go" has no such
  // sheet and relies on pressedOnce instead.
  const letAllGo = async () => {
    const isSure = await confirmSheet({ ...letGoQuestion(total), confirmLabel: 'Let all go', danger: true });
    if (isSure) await show(bridge.syncLogDropAll());
  };
  const actions = [
    smallButton('Try all again', 'retry', () => show(bridge.syncLogRetry('all'))),
    smallButton('Let all go…', 'drop', letAllGo, 'quiet'),
  ];
  const rows = status.refusedEntries.map((entry) => refusedRow(entry, show));
  return section({ title: toned('warn', title), subtitle: more, actions }, framedRows(rows));
}

function refusedRow(entry: RefusedEntry, show: Show): HTMLElement {
  const since = `Kept here since ${clock(entry.at, now()) ?? 'just now'}`;
  const lines = [refusedReason(entry), ...typedLines(entry), since];
  return changeRow(
    refusedTitle(entry),
    lines,
    smallButton('Send again', `retry:${entry.id}`, () => show(bridge.syncLogRetry(entry.id))),
    letGoButton(`drop:${entry.id}`, () => show(bridge.syncLogDrop(entry.id))),
  );
}

function companiesSection(companies: SyncLogCompany[], show: Show): HTMLElement {
  // Troubled companies come first, and the rows are built in that order.
  const rows = problemsFirst(companies).map((company) => {
    const line = companyLine(company).join(' · ');
    const row = listRow({
      title: company.label,
      subtitle: hasProblem(company) ? toned('warn', line) : line,
      // Checks this one company by its id, where "Check now" passes null. The answer is a whole
      // status, so all three parts are painted again.
      onOpen: () => show(bridge.syncLogNow(company.managedClientId)),
    });
    // Keyed by uid, not by position, because a company can move in the list when its state
    // changes.
    return keyed(row, company.uid);
  });
  return section(
    { title: 'Every company', actions: muted('click a company to check it now') },
    framedRows(rows.length > 0 ? rows : listRow({ title: muted('No company in the log on this Mac yet') })),
  );
}
