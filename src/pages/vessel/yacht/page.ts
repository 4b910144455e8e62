/** "The yacht": her photo, her particulars, where she is, her papers, and the company behind her. */
import './yacht.css';
import type { VesselPhoto } from '#core/vessel/photos';
import type { VesselProfile } from '#core/vessel/profile';
import { bridge } from '#pages/kit/bridge';
import { dataUrlToBlobUrl } from '#pages/kit/data-url';
import { el, fill } from '#pages/kit/el';
import { page, section, withAside } from '#pages/kit/layout';
import { coalesced, debounced, until } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import { failedState, loadingState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import type { MountContext } from '#pages/navigation/modules';
import { SERVICE_NAME } from '#shared/addresses';
import { getOrCreate } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { openVesselEditor } from '../details-sheet/sheet';
import { mountMap } from '../map';
import { keepTrackFresh, lastWeek, onVesselChange, openVoyage, RELOAD_AFTER_MS, readTrack, weekOnMap } from '../track';
import { guessBanner, hero, papersCard, particularsCard, type YachtView } from './cards';
import { addedPaperWords, factReader, whereWords } from './model';

/**
 * The kinds of record whose change makes the page read her profile again; changes of other kinds
 * are ignored.
 */
const HER_RECORDS = ['vessel_particulars', 'account_profile', '*'];

/** Draws the company's card into the host, and answers what ends it. */
export type CompanyCard = (host: HTMLElement, mcId: number, alive: () => boolean) => () => void;

/** Each photo is read once. One that has not arrived, or that cannot be drawn, leaves no picture. */
function pictures(mcId: number, signal: AbortSignal): (photo: VesselPhoto) => HTMLElement {
  // Holds promises, not finished addresses, so that a repaint during a read joins that read
  // instead of starting another.
  const addresses = new Map<string, Promise<string | null>>();
  async function read(ref: string): Promise<string | null> {
    const bytes = await bridge.vesselPhoto(mcId, ref).catch(() => null);
    const address = bytes && dataUrlToBlobUrl(`data:${bytes.mime};base64,${bytes.base64}`);
    // A blob address keeps its bytes in memory until it is revoked, so each one is tied to the
    // page's signal. A failed read is taken out of the map instead, and the next paint that asks
    // for the photo tries again.
    if (address) until(signal, () => URL.revokeObjectURL(address));
    else addresses.delete(ref);
    return address;
  }
  // Answers at once with an image that has no source yet, and sets the source when the read ends.
  // The image removes itself if there is no address or if the browser cannot draw the bytes.
  return ({ ref }) => {
    const image = el('img', { alt: '' });
    image.addEventListener('error', () => image.remove());
    void getOrCreate(addresses, ref, () => read(ref)).then((address) =>
      address ? image.setAttribute('src', address) : image.remove(),
    );
    return image;
  };
}

/** What is made once and kept through every repaint: the frame, the map and the company's card. */
function layOut(root: HTMLElement, { mcId, signal }: MountContext, companyCard: CompanyCard) {
  const slots = {
    top: el('div', { class: 'k-stack' }),
    facts: el('div'),
    where: el('span', { class: 'yp-where-words' }),
    papers: el('div'),
  };
  // The map's host is a span because it sits inside a button, where HTML allows phrasing content
  // only.
  const [mapHost, company] = [el('span'), el('div')];
  const where = el(
    'button',
    { type: 'button', class: 'k-card yp-where', 'aria-label': 'Open the voyage map' },
    mapHost,
    slots.where,
  );
  where.addEventListener('click', () => openVoyage(mcId));
  fill(
    root,
    page(
      {},
      slots.top,
      withAside(slots.facts, [where, slots.papers]),
      section({ title: 'The company behind her' }, company),
    ),
  );
  const map = mountMap(mapHost, { interactive: false, zoom: 9 });
  // The company's card is drawn right here, while the arguments are evaluated; what it returns is
  // kept to be run with the map's disposal when the page ends. Its third argument lets late
  // answers find out that the page has gone.
  until(
    signal,
    map.dispose,
    companyCard(company, mcId, () => !signal.aborted),
  );
  return { ...slots, map };
}

export async function mountYacht(root: HTMLElement, context: MountContext, companyCard: CompanyCard): Promise<void> {
  const { mcId, label, signal } = context;
  const [notice, content] = [el('div', {}, loadingState()), el('div')];
  const picture = pictures(mcId, signal);
  // Stays undefined until a profile has been read, so a first failure shows the notice without
  // building a map.
  let slots: ReturnType<typeof layOut> | undefined;
  // The newest profile, or null after a failed read. Handlers look here when they run, not at the
  // profile they were painted with.
  let shown: VesselProfile | null = null;
  // Kept outside paint so that the choice outlasts a reload.
  let chosenPhoto: string | null = null;
  // The same object goes into every view, so what is stored in it survives a repaint.
  const olderPapers = { isOpen: null };

  async function addPaper(): Promise<void> {
    const added = await bridge.vesselAddPaper(mcId).catch((error) => toastError(error, 'Could not add the paper'));
    if (!added) return;
    toast(addedPaperWords(added));
    reloadSoon();
  }

  async function addPhoto(): Promise<void> {
    const added = await bridge.vesselAddPhoto(mcId).catch((error) => toastError(error, 'Could not add the photo'));
    if (!added) return;
    // Set before the reload is asked for, so the paint that brings the new photo also has it
    // chosen.
    chosenPhoto = added.ref;
    toast(`Photo added — kept with her papers on ${SERVICE_NAME}`);
    reloadSoon();
  }

  // Draws everything that depends on the profile and may run any number of times. The first run
  // lays out the frame; later ones repaint its slots and leave the map and the company's card
  // alone.
  function paint(profile: VesselProfile) {
    const name = factReader(profile)('name') ?? label;
    const showPhoto = (ref: string) => {
      chosenPhoto = ref;
      // After a failed reload there is no newest profile, and the one this handler was made with
      // serves instead.
      paint(shown ?? profile);
    };
    // A button that a repaint found unchanged is kept, so these ask for the newest profile when they are pressed.
    const typeFacts = () =>
      openVesselEditor({ mcId, label: name, current: shown?.particulars ?? null, onSaved: reloadSoon });
    const acts = { showPhoto, addPhoto, addPaper, typeFacts };
    const view: YachtView = { profile, name, chosenPhoto, olderPapers, picture, ...acts };
    const { title, line } = whereWords(profile.track);
    slots ??= layOut(content, context, companyCard);
    repaint(slots.top, guessBanner(view), hero(view));
    repaint(slots.facts, particularsCard(view));
    repaint(slots.papers, papersCard(view));
    fill(slots.where, strong(title), muted(line), el('span', { class: 'yp-link' }, 'Open the voyage →'));
    return slots;
  }

  // Reads the profile, paints it, and only then reads the track, so her particulars do not wait
  // for the map. Without a voyage the map keeps what it had.
  const reload = coalesced(async () => {
    shown = await bridge.vesselProfile(mcId).catch(() => null);
    // The page may have been left during the read; nothing is drawn into it after that.
    if (signal.aborted) return;
    // A failed read hides the content but does not destroy it. The next good read shows the same
    // frame again, and `false` in the line below clears the notice.
    content.hidden = !shown;
    fill(notice, !shown && failedState('Her profile could not be read just now.', { onRetry: reload }));
    if (!shown) return;
    const { map } = paint(shown);
    const voyage = await readTrack(mcId, lastWeek());
    if (voyage) map.set(weekOnMap(voyage));
  });
  // One change can be announced several times, by the action itself and by both listeners below;
  // the delay gathers them into one reload.
  const reloadSoon = debounced(signal, RELOAD_AFTER_MS, reload);

  root.append(el('div', { class: 'vy-headless' }, notice, content));
  // Listening starts before the first read, so a change that arrives during it still leads to a
  // reload.
  until(
    signal,
    onVesselChange(mcId, reloadSoon),
    bridge.onRecordsChanged((id, kind) => id === mcId && isOneOf(kind, HER_RECORDS) && reloadSoon()),
  );
  await reload();
  keepTrackFresh(mcId, signal);
}
