/** The dashboard's "Where she is". Its map outlives the dashboard's repaints. */
import './where.css';
import { el, fill } from '#pages/kit/el';
import { repeat, until } from '#pages/kit/lifetime';
import { muted, strong } from '#pages/kit/text';
import { getOrCreate } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { mountMap, type VesselMap } from '../map';
import { keepTrackFresh, lastWeek, onVesselChange, readTrack, weekOnMap } from '../track';
import { weekLine, whereLines } from './words';

const WATCH_EVERY_MS = 15 * SECOND_MS;

interface WidgetMap {
  host: HTMLElement;
  map: VesselMap;
  /** Fills the box that was drawn last. */
  onChange?: () => void;
}

/**
 * One map for each vessel, used again by each new drawing of the widget.
 */
const live = new Map<number, WidgetMap>();

/**
 * Creates the map with its own lifetime, because the widget is given no signal that would tell
 * when it is gone.
 */
function liveMap(mcId: number): WidgetMap {
  const life = new AbortController();
  const host = el('div', { class: 'vw-map' });
  const entry: WidgetMap = { host, map: mountMap(host, { interactive: false, zoom: 9 }) };
  let wasGone = false;
  keepTrackFresh(mcId, life.signal);
  repeat(life.signal, WATCH_EVERY_MS, () => {
    // Ends only after two checks in a row find the host outside the page, so 15 to 30 seconds
    // after it left. A repaint that takes it out and puts it back does not cost the map.
    if (wasGone && !host.isConnected) life.abort();
    wasGone = !host.isConnected;
  });
  // Removing the entry along with the map matters: a later drawing would otherwise get back a map
  // that has been disposed of.
  until(
    life.signal,
    onVesselChange(mcId, () => entry.onChange?.()),
    entry.map.dispose,
    () => live.delete(mcId),
  );
  return entry;
}

function fillWidget(box: HTMLElement, mcId: number, size: string): void {
  const entry = getOrCreate(live, mcId, () => liveMap(mcId));
  const foot = el('div', { class: 'vw-foot' });
  async function read(): Promise<void> {
    const voyage = await readTrack(mcId, lastWeek());
    // A failed read replaces the words, but the map keeps what it showed.
    if (!voyage) return fill(foot, strong('Where she is'), muted('Her track could not be read on this Mac.'));
    const [place, details] = whereLines(voyage);
    const week = size === 'l' && weekLine(voyage);
    fill(foot, strong(place), muted(details), week && muted(week));
    entry.map.set(weekOnMap(voyage));
  }
  // Overwrites the callback of the previous drawing, so changes fill only the newest box, and not
  // even that once it has left the page.
  entry.onChange = () => box.isConnected && read();
  // An element has one parent, so placing the host here takes it out of the box drawn before.
  fill(box, entry.host, foot);
  void read();
}

export function whereWidget() {
  return {
    id: 'where',
    title: 'Where she is',
    blurb: 'Her position on the map from AIS, this week’s track and ports — vessels only',
    icon: 'where',
    sizes: ['m', 'l'],
    size: 'l',
    types: ['vessel'],
    link: { module: 'voyage', label: 'Voyage' },
    render({ mcId }: { mcId: number }, size: string): HTMLElement {
      const box = el('div', { class: 'vw' });
      fillWidget(box, mcId, size);
      return box;
    },
  } as const;
}
