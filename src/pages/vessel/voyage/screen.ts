/** "Voyage": where she was, day by day. */
import './voyage.css';
import type { VoyageTrack } from '#core/vessel/voyage';
import { choicePill } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { pageHeader } from '#pages/kit/layout';
import { debounced, until } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import { isModalOpen } from '#pages/kit/sheets';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import type { MountContext } from '#pages/navigation/modules';
import { nowIso } from '#shared/clock';
import { isDay, localDay } from '#shared/days';
import { isKeyOf } from '#shared/values';
import { ATTRIBUTION, mountMap } from '../map';
import { askForPositions, keepTrackFresh, onVesselChange, RELOAD_AFTER_MS, readTrack } from '../track';
import { datePicker, dayButton, paidCard, placeWords, portsCard } from './cards';
import { chosenDays, dayOfPick, lastPlacedDay, MODES, openingDays, type Shown, withMode } from './model';

const STEP_OF_KEY = { ArrowLeft: -1, ArrowRight: 1 };

/**
 * Builds the frame once and hands back the boxes that change. Later painting fills these same
 * boxes, so the map in mapHost is not rebuilt when another day is picked.
 */
function layOut(root: HTMLElement, label: string) {
  const parts = {
    modes: el('div', { class: 'k-row', role: 'group', 'aria-label': 'Which days' }),
    picker: el('div'),
    mapHost: el('div'),
    place: el('div', { class: 'vy-place', role: 'status', 'aria-live': 'polite' }, muted('Reading her voyage…')),
    strip: el('div', { class: 'vy-days', role: 'group', 'aria-label': 'Days' }),
    paid: el('div'),
    ports: el('div'),
  };
  const { modes, picker, mapHost, place, strip, paid, ports } = parts;
  const credit = el('div', { class: 'vy-attribution' }, ATTRIBUTION);
  fill(
    root,
    el(
      'div',
      { class: 'vy-root vy-headless' },
      el(
        'div',
        { class: 'vy-head' },
        pageHeader({ eyebrow: `${label} · Voyage`, title: 'Where she was, day by day', actions: modes }),
        picker,
      ),
      el('section', { class: 'vy-stage', 'aria-label': 'Map' }, mapHost, place, credit, strip),
      el('aside', { class: 'vy-side', 'aria-label': 'That day' }, paid, ports),
    ),
  );
  return parts;
}

/** Only the picked day is a stop for Tab; the arrow keys lead to the others. */
function markPicked(strip: HTMLElement, picked: string | undefined): void {
  // Focus moves along only if it was already in the strip. A reload in the background also comes
  // through here and must not pull focus away from elsewhere.
  const hadFocus = strip.contains(document.activeElement);
  for (const day of strip.querySelectorAll('button')) {
    const isPicked = day.dataset.key === picked;
    day.setAttribute('aria-pressed', String(isPicked));
    day.tabIndex = isPicked ? 0 : -1;
    if (!isPicked) continue;
    // Puts the day in the middle of the strip. A button 40 wide at 600 in a strip 300 wide scrolls
    // to 600 - 130 = 470.
    strip.scrollLeft = day.offsetLeft - (strip.clientWidth - day.offsetWidth) / 2;
    // Without preventScroll the browser could scroll again on focus and undo the centring.
    if (hadFocus) day.focus({ preventScroll: true });
  }
}

/**
 * The key listener sits on the whole document, so arrow keys meant for a text field, a list or an
 * open sheet have to be left alone.
 */
function isTakenElsewhere({ target, defaultPrevented }: KeyboardEvent): boolean {
  const isInControl = target instanceof Element && target.closest('input, textarea, select') !== null;
  return defaultPrevented || isInControl || isModalOpen();
}

/**
 * The functions inside share one state: shown says what is asked for, voyage is the last track
 * read. Picking a day paints from voyage at once, while changing the range reads again. Today is
 * fixed at mounting, so a screen left open past midnight keeps the day it began with.
 */
export async function mountVoyage(surface: Surface, { mcId, label, params, signal }: MountContext): Promise<void> {
  const today = localDay();
  const parts = layOut(surface.root, label);
  const map = mountMap(parts.mapHost, { interactive: true, zoom: 9 });
  // Reads shown at each call, so the regular refresh follows a range chosen later. The end is the
  // present moment, whatever the range's own end is.
  const untilNow = () => ({ from: `${shown.range.from}T00:00:00`, to: nowIso() });
  let shown = openingDays(params.day, today);
  // Only a visit without a valid day may jump to the last day that places her, and only on the
  // first successful load. Later loads leave the person's choice alone.
  let seeksPlacedDay = !isDay(params.day);
  let voyage: VoyageTrack | null = null;
  let reads = 0;
  let fitNext = true;

  function paintDay(track: VoyageTrack, { fit }: { fit: boolean }): void {
    const day = dayOfPick(track, shown.picked);
    // Compared with null because 0 is a real latitude and longitude.
    const point = day && day.lat !== null && day.lon !== null ? { lat: day.lat, lon: day.lon } : null;
    repaint(parts.place, placeWords(day, track, today));
    repaint(parts.paid, paidCard(day, today));
    markPicked(parts.strip, day?.date);
    // An AIS day is drawn as a current position and other days as an approximate one, which may be
    // null.
    const mark = day?.source === 'ais' ? { current: point } : { approx: point };
    map.set({ track: track.positions, stops: track.stops, lastKnown: track.head.latest, ...mark }, { fit });
    // Fitting already brings the whole track into view, so the map moves to the point only when it
    // does not fit.
    if (!fit && point) map.focus(point);
  }

  function pick(date: string): void {
    shown.picked = date;
    if (voyage) paintDay(voyage, { fit: false });
  }

  async function load(): Promise<void> {
    // Numbers each read so that a slow answer cannot replace a newer one. If a second load starts
    // while the first is waiting, reads is 2 and the first, holding 1, gives up.
    const turn = ++reads;
    const track = await readTrack(mcId, shown.range);
    if (signal.aborted || turn !== reads) return;
    // The earlier voyage stays in place after a failure, so its days can still be picked, and
    // fitNext stays set for the next success.
    if (!track) return fill(parts.place, 'Her voyage could not be read just now');
    // A track that has only just been fetched has not been shown whole yet.
    const fit = fitNext || (voyage?.positions.length === 0 && track.positions.length > 0);
    // Replaced only now, because fit compares the old track with the new one.
    voyage = track;
    if (seeksPlacedDay) shown.picked = lastPlacedDay(track, shown.picked);
    // Settles on a day that is really in the track, since the arrow keys look up its index there.
    shown.picked = dayOfPick(track, shown.picked)?.date ?? today;
    seeksPlacedDay = false;
    fitNext = false;
    repaint(
      parts.strip,
      track.days.map((day) => dayButton(day, pick)),
    );
    repaint(parts.ports, portsCard(track, shown.mode));
    paintDay(track, { fit });
  }

  function show(next: Shown, { isChoosing = false } = {}): void {
    shown = next;
    paintModes();
    fill(parts.picker, isChoosing && datePicker(shown.range, today, (from, to) => show(chosenDays(from, to, today))));
    // Opening the picker changes only the mode and loads nothing. Its Show button calls this
    // function again without isChoosing, which closes the picker and goes on to load.
    if (isChoosing) return;
    fitNext = true;
    // The stored track is read straight away, and the request below may bring more, which arrives
    // through onVesselChange as another load.
    void load();
    askForPositions(mcId, untilNow(), 'user');
  }

  function paintModes(): void {
    const pills = MODES.map(([mode, words]) =>
      choicePill(words, {
        key: mode,
        pressed: mode === shown.mode,
        onClick: () => show(withMode(shown, mode, today), { isChoosing: mode === 'dates' }),
      }),
    );
    repaint(parts.modes, pills);
  }

  function onKey(event: KeyboardEvent): void {
    if (!voyage || !isKeyOf(event.key, STEP_OF_KEY) || isTakenElsewhere(event)) return;
    event.preventDefault();
    // Beyond the first or last day the index finds nothing, so the pick stays where it is.
    const next = voyage.days[voyage.days.findIndex(({ date }) => date === shown.picked) + STEP_OF_KEY[event.key]];
    if (next) pick(next.date);
  }

  surface.setTitle('Voyage');
  // Listening starts before the first load, so a change that comes in meanwhile is not missed. The
  // debounce turns a burst of changes into one load.
  until(signal, map.dispose, onVesselChange(mcId, debounced(signal, RELOAD_AFTER_MS, load)));
  document.addEventListener('keydown', onKey, { signal });
  paintModes();
  await load();
  keepTrackFresh(mcId, signal, untilNow);
}
