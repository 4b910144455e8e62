/** The left rail of the main window: the companies, and the tabs of the one on screen. */

import { onPersonal } from '#pages/companies/personal-state';
import { onSyncOverview } from '#pages/sync/feed';
import './sidebar.css';
import { onIdentity } from '#pages/account/identity';
import { onCompanies } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { cameThrough, el } from '#pages/kit/el';
import { onPageEvent } from '#pages/kit/page-events';
import { isModalOpen } from '#pages/kit/sheets';
import { region } from '#pages/navigation/frame';
import { onRoute, type Route } from '#pages/navigation/routes';
import { now } from '#shared/clock';
import { onSeats } from '../seats';
import { refreshBadges } from './badges';
import { railContent } from './rail';
import { changeOrder, getOrder, isArranging, isEditing, onNavChange, setArranging, setEditing } from './state';
import { isClickSwallowed, isDragging } from './tab-drag';

const REVEAL_MS = 1500;

let revealUntil = 0;
let hasCompanies = false;

export function initNav(): void {
  revealUntil = now() + REVEAL_MS;
  onCompanies(() => {
    hasCompanies = true;
    paint();
  });
  onRoute(followRoute);
  onSyncOverview(paint);
  for (const subscribe of [onNavChange, onIdentity, onPersonal, onSeats]) subscribe(paint);
  onSeats(refreshBadges);
  onPageEvent('quendrill:ledger-changed', refreshBadges);
  bridge.onVatUpdated(refreshBadges);
  bridge.onRecordsChanged(refreshBadges);
  bridge.onBillsChanged(refreshBadges);
  document.addEventListener('keydown', endModesOnEscape);
  document.addEventListener('click', endArrangingOnClick);
}

export function paint(): void {
  // The rows under a dragging pointer must stay; the end of the drag paints.
  if (isDragging() || !hasCompanies) return;
  const nav = region('tc-nav');
  const rail = el('div', { class: 'tcn-rail' }, railContent(paint));
  region('tc-search').hidden = isEditing();
  // Replacing a line between the press and the release would lose the click, so an unchanged rail is kept.
  if (!rail.isEqualNode(nav.firstChild)) {
    const focused = document.activeElement?.getAttribute('data-key');
    nav.replaceChildren(rail);
    if (focused) nav.querySelector<HTMLElement>(`[data-key="${CSS.escape(focused)}"]`)?.focus({ preventScroll: true });
  }
  revealCurrent(nav);
}

function revealCurrent(nav: HTMLElement): void {
  const block = nav.querySelector('.tcn-current');
  // The tab under a pointer that holds it must not move away.
  if (!block || isArranging() || now() > revealUntil) return;
  block.scrollIntoView({ block: 'nearest' });
  if (block.getBoundingClientRect().top < nav.getBoundingClientRect().top) block.scrollIntoView({ block: 'start' });
}

function followRoute({ mcId }: Route, previous: Route): void {
  revealUntil = now() + REVEAL_MS;
  if (mcId !== previous.mcId) {
    setArranging(false);
    void refreshBadges();
  }
  if (mcId === null) paint();
  else changeOrder({ recent: { ...getOrder().recent, [mcId]: now() } });
}

function endModesOnEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || isModalOpen()) return;
  // Marked as handled, so that the screen beside the rail does not act on the same key.
  if (isEditing() || isArranging()) event.preventDefault();
  if (isEditing()) setEditing(false);
  if (!isDragging()) setArranging(false);
}

function endArrangingOnClick(event: MouseEvent): void {
  const isInside = cameThrough(event, '.tcn-tabs, .tcn-menu');
  if (!isInside && !isDragging() && !isClickSwallowed()) setArranging(false);
}
