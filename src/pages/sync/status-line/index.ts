/** The main window's footer: what most needs attention about sharing, the banks and background work. */
import { getStatus, getStepUp, onIdentity, openSignInAgain, stepUpVerb } from '#pages/account/identity';
import { openSignIn } from '#pages/account/identity/opener';
import { openStepUpSheet } from '#pages/account/step-up';
import { bridge } from '#pages/kit/bridge';
import { onPageEvent } from '#pages/kit/page-events';
import { toastOutcome } from '#pages/kit/toast';
import { getSelectedManagedClient } from '#pages/navigation/selection';
import { every, now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { ACTIVITY_KEY, activityLead, onActivityChange } from '../activity';
import { openSyncCenter } from '../centre';
import { signInToBank } from '../centre/actions';
import { mountHeaderSyncPill } from '../centre/header-pill';
import {
  currentSyncLog,
  initSyncLogFeed,
  lastSyncOverview,
  loadSyncOverview,
  onSyncLog,
  onSyncOverview,
  scheduleReload,
} from '../feed';
import { clearFinishedRound, onSetupChange, setupState } from '../first-launch';
import { openSyncLogSheet } from '../log-sheet';
import { bottomLine, type RowAction } from '../status-words/rules';
import { arrivalProgress, type LineFacts, stateOf } from './model';
import { drawLine, type Line, rowLine, viewerLine } from './view';

const YOURS = { sync: 'Yours is kept in Sync', card: 'Yours is kept on the company card' };

let isStarted = false;

export function initSyncSummary(): void {
  if (isStarted) return;
  isStarted = true;
  const footer = document.getElementById('tc-status');
  if (footer) initStatusLine(footer);
  else mountHeaderSyncPill(getSelectedManagedClient);
  bridge.onChangeGaveWay((keptIn) =>
    toastOutcome(`This was changed elsewhere first, so that change stands. ${YOURS[keptIn]}`),
  );
  bridge.onNetworkSyncChanged(scheduleReload);
  bridge.onBankLeaseChanged(scheduleReload);
  // What waits to be shared, and when it last was, change with the log.
  bridge.onSyncLogChanged(scheduleReload);
  every(MINUTE_MS, loadSyncOverview);
}

function initStatusLine(footer: HTMLElement): void {
  const held: Pick<LineFacts, 'roster' | 'syncAll' | 'arrival'> = { roster: [], syncAll: null, arrival: null };
  let offered: RowAction | null = null;
  let isChecking = false;
  const show = drawLine(footer, {
    sentence: () => openSyncCenter(null),
    action: () => offered && (offered.kind === 'sync' ? void checkNow() : act(offered)),
  });

  function ownLine(): Line {
    if (!lastSyncOverview() && !currentSyncLog()) return { state: 'none', dot: 'none', sentence: 'Checking…' };
    const facts = readFacts(held);
    if (facts.setup.doneAt !== null) clearFinishedRound();
    const row = bottomLine(stateOf(facts, now()), now());
    held.arrival = facts.arrival;
    offered = row.action;
    return rowLine(row, facts.arrival, isChecking);
  }
  function paint(): void {
    show(viewerLine(lastSyncOverview()) ?? ownLine());
  }
  function keep(news: Partial<typeof held>): void {
    Object.assign(held, news);
    paint();
  }
  async function checkNow(): Promise<void> {
    if (isChecking) return;
    isChecking = true;
    paint();
    // The outcome, good or bad, arrives through the feed.
    await bridge.syncLogNow(null).catch(() => null);
    isChecking = false;
    paint();
  }
  function readRoster(): void {
    bridge.listManagedClients().then(
      (roster) => keep({ roster }),
      () => null,
    );
  }

  for (const subscribe of [onSyncOverview, onActivityChange, onSetupChange, onIdentity, onSyncLog]) subscribe(paint);
  for (const change of ['online', 'offline']) window.addEventListener(change, paint);
  bridge.onSyncAllProgress((syncAll) => keep({ syncAll }));
  bridge.syncAllStatus().then(
    (syncAll) => keep({ syncAll }),
    () => null,
  );
  onPageEvent('tc:roster-changed', readRoster);
  // Companies that come with a sign-in or through the log are announced by no page.
  onSyncOverview(({ accounts }) => {
    const known = new Set(held.roster.map(({ id }) => id));
    if (accounts.some(({ managedClientId }) => !known.has(managedClientId))) readRoster();
  });
  initSyncLogFeed();
  readRoster();
  paint();
}

function readFacts(held: Pick<LineFacts, 'roster' | 'syncAll' | 'arrival'>): LineFacts {
  const setup = setupState();
  const log = currentSyncLog();
  return {
    ...held,
    overview: lastSyncOverview(),
    log,
    session: getStatus()?.state ?? null,
    stepUp: getStepUp(),
    stepUpVerb: stepUpVerb(),
    online: navigator.onLine,
    setup,
    arrival: arrivalProgress(held.arrival, setup, log),
    // The Bank tab shows its own work.
    activity: activityLead([ACTIVITY_KEY.bank]),
  };
}

function act({ kind, mcId }: RowAction): unknown {
  switch (kind) {
    case 'signin':
      return getStatus()?.state === 'signed-out'
        ? openSignIn(undefined, 'Sign in to share your changes — everything on this Mac stays.')
        : openSignInAgain();
    case 'code':
      return openStepUpSheet();
    case 'help':
      return openSyncLogSheet();
    case 'update':
      return bridge.aboutCheckUpdates();
    default:
      return mcId === undefined ? openSyncCenter(null) : signInToBank(mcId, false);
  }
}
