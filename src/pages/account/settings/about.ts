/** The About room: the version, its updates and the ways to reach the maker. */
import { FolderOpen, Mail, MessageSquareWarning, RefreshCw, Sparkles } from 'lucide';
import { orNull } from '#pages/kit/answers';
import { appIcon } from '#pages/kit/brand';
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';
import { grid } from '#pages/kit/layout';
import { delay } from '#pages/kit/lifetime';
import { muted } from '#pages/kit/text';
import { pageEdition } from '#pages/navigation/edition';
import { WHATS_NEW_URL } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { EDITION_NAMES } from '#shared/edition';
import { joinPresent } from '#shared/text';
import { fmtWhen } from '../times';
import { updateWords } from './about-words';
import { add, mailto, type RoomContext, roomHeader } from './window/blocks';

/**
 * While a check is running, drawAbout() asks for a repaint after this pause. Each drawing reads
 * the state anew and sets the next pause only if the check still runs, so the looking ends by
 * itself. The wait is tied to the room's signal.
 */
const LOOK_AGAIN_MS = 2 * SECOND_MS;

export async function drawAbout(ctx: RoomContext): Promise<void> {
  // Null when the core does not answer. The room is drawn all the same, without a version, update
  // words or the time of the last check.
  const about = await orNull(bridge.aboutInfo());
  // The core's own name comes first; the page's edition decides only when there is none, and any
  // edition other than the one tested takes the second name.
  const name = about?.app ?? EDITION_NAMES[pageEdition() === 'quendrill' ? 'quendrill' : 'thistlecomb'];
  const versioned = joinPresent([name, about?.version], ' ');
  const act = (label: string, icon: Icon, onClick: Action) => button(label, { size: 'large', icon, onClick });
  // The update button repaints in `finally`, so the header shows the new state even when the call
  // fails. The mail button passes name and version along, while the report gets the name alone.
  add(
    ctx,
    roomHeader('About', joinPresent([versioned, about && updateWords(about)])),
    card({}, el('div', { class: 'tcr-about', 'aria-hidden': 'true' }, appIcon(96))),
    grid(
      { columns: 3, gap: 2 },
      act('Check for updates', RefreshCw, () => bridge.aboutCheckUpdates().finally(ctx.repaint)),
      act('What’s new', Sparkles, () => bridge.openExternal(WHATS_NEW_URL)),
      act('Contact Tolvik', Mail, () => mailto(versioned)),
      act('Send a report to Tolvik', MessageSquareWarning, () => sendReport(name)),
      act('Open logs folder', FolderOpen, () => bridge.logsOpenFolder()),
    ),
    about?.packaged && about.lastCheckAt && muted(`Last checked ${fmtWhen(about.lastCheckAt)}.`),
  );
  // The core tells no page when a check ends.
  if (about?.lastCheckOutcome === 'running') delay(ctx.signal, LOOK_AGAIN_MS, ctx.repaint);
}

async function sendReport(name: string): Promise<void> {
  const report = await orNull(bridge.aboutReport());
  // If the report could not be made or has no mail link, a plain mail that carries only the app's
  // name takes its place, so the button still leads somewhere.
  await (report?.mailto ? bridge.openExternal(report.mailto) : mailto(`${name} — a report`));
}
