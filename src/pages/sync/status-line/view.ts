/** Draws the status line. Its parts stay in place from paint to paint, so the focus and a press survive. */
import './status-line.css';
import type { SyncOverview } from '#core/sync/overview/record';
import { linkButton, setButtonLabel } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { spacer } from '#pages/kit/layout';
import { progressBar, spinner } from '#pages/kit/progress';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { oneOf } from '#shared/values';
import { lineParts } from '../status-words';
import type { StatusRow } from '../status-words/rules';
import { barShare, fractionOf, type ShownProgress } from '../status-words/state';
import { shortClock } from '../time-words';
import { isViewer, isViewerWindow } from '../viewer';
import { recentMessagesButton } from './recent-messages';

/**
 * The plain values that `drawLine` paints. `viewerLine` and `rowLine` both produce it, so the
 * painter needs no knowledge of where a line came from.
 */
export interface Line {
  /** For styling. */
  state: string;
  /**
   * `none` is for a viewer that has no copy yet; no status row uses it.
   */
  dot: StatusRow['dot'] | 'none';
  sentence: string;
  title?: string;
  aside?: string | null;
  /** How much of the bar is filled. */
  share?: number | null;
  action?: string;
}

/** Only the view-only edition's core adds a summary of its own. */
type ViewerOverview = SyncOverview & { viewer?: { text: string; tone: string; title?: string } };

/**
 * The record type demands a tone for each dot, so a new dot doesn't compile until it has one here.
 */
const DOT_TONES: Record<Line['dot'], Tone> = {
  wine: 'accent',
  off: 'neutral',
  none: 'neutral',
  warn: 'warn',
  bad: 'bad',
  busy: 'busy',
  ok: 'ok',
};

/** Null on a page that shares its own work. */
export function viewerLine(overview: ViewerOverview | null): Line | null {
  // A summary from the core wins over the sentence about the last copy. An empty text counts as no
  // summary and falls through to the checks below.
  if (overview?.viewer?.text && isViewer()) {
    const { text, tone, title } = overview.viewer;
    // Only `bad` changes the footer's state; `warn` colours the dot alone, and an unknown tone
    // ends as `ok`.
    return {
      state: tone === 'bad' ? 'bad' : 'viewer',
      dot: oneOf(tone, ['bad', 'warn']) ?? 'ok',
      sentence: text,
      title,
    };
  }
  if (!isViewerWindow()) return null;
  return overview?.lastFullSyncAt
    ? { state: 'viewer', dot: 'ok', sentence: `From the operator · ${shortClock(overview.lastFullSyncAt)}` }
    : { state: 'viewer', dot: 'none', sentence: 'Waiting for the operator’s first copy' };
}

/**
 * Turns a chosen row into a line. `isChecking` changes only the label of a `sync` action; other
 * actions keep theirs.
 */
export function rowLine(row: StatusRow, arrival: ShownProgress | null, isChecking: boolean): Line {
  const { progress, action } = row;
  // `share` stays null for a row without progress. A `bringing` row takes the fraction from
  // `arrival`, which can be finer than done of total; the other rows are worked out from their
  // counts.
  return {
    state: row.row === 'code' ? 'paused' : row.row,
    dot: row.dot,
    ...lineParts(row),
    title: row.title,
    share: progress && barShare(row.row === 'bringing' && arrival ? arrival.frac : fractionOf(progress)),
    action: action?.kind === 'sync' && isChecking ? 'Syncing…' : action?.label,
  };
}

/** Fills the footer and answers the action that shows a line in it. */
export function drawLine(footer: HTMLElement, on: { sentence(): void; action(): void }): (line: Line) => void {
  // The elements are built once, here, and the returned function only changes their properties.
  // Creating them inside it would drop the focus at each paint.
  const dot = el('span', { class: 'k-dot' });
  const ring = spinner();
  const sentence = el('button', { type: 'button', id: 'bb-sync', class: 'k-truncate' });
  const aside = el('span', { class: 'status-time' });
  const bar = progressBar({ label: 'Progress', value: 0, tone: 'busy' });
  const action = linkButton('', on.action);
  const tag = isViewOnlyEdition() && muted('View only · Tolvik Lanternwick');
  const usualTitle = isViewerWindow()
    ? 'What the operator last sent'
    : 'Open Sync — your banks, your team and the owner’s view';
  // In a viewer window the sentence remains a button but gets no handler, so a press on it does
  // nothing.
  if (!isViewerWindow()) sentence.addEventListener('click', on.sentence);
  const indicator = el('span', { class: 'status-indicator' }, dot, ring);
  fill(footer, indicator, sentence, aside, bar, action, spacer(), tag, recentMessagesButton());

  return (line) => {
    footer.dataset.state = line.state;
    dot.dataset.tone = DOT_TONES[line.dot];
    // Dot and ring take turns: `busy` shows the ring, any other value shows the dot.
    dot.hidden = line.dot === 'busy';
    ring.hidden = !dot.hidden;
    sentence.textContent = line.sentence;
    sentence.title = line.title ?? usualTitle;
    aside.hidden = !line.aside;
    aside.textContent = line.aside ? `· ${line.aside}` : '';
    // A share of 0 hides the bar just as null does, so the bar appears with the first visible
    // progress.
    bar.hidden = !line.share;
    bar.setValue(line.share ?? 0);
    action.hidden = !line.action;
    // The label is set only when it differs, which leaves the button's content alone during the
    // frequent repaints that change nothing in it.
    if (action.textContent !== (line.action ?? '')) setButtonLabel(action, line.action ?? '');
  };
}
