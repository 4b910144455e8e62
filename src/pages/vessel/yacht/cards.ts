/** The hero and the cards of the yacht page. */
import type { VesselPaper } from '#core/vessel/paper-list';
import type { VesselPhoto } from '#core/vessel/photos';
import type { VesselProfile } from '#core/vessel/profile';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { type Action, button, linkButton, runAction } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { wordsChip } from '#pages/kit/chip';
import { type Attributes, type Content, el, flag } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { disclosure } from '#pages/kit/list';
import { muted, toned, truncated } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { isLive } from '#shared/vessel/track';
import { openVoyage } from '../track';
import { ADD_REGISTRY, expiryWords, heroLines, particularsOf, photoLabel, placePill } from './model';

const THUMBNAILS = 3;
const PAPERS_SHOWN = 8;

/**
 * All that the cards need from the page: her facts, the state that must survive a redraw, and the
 * actions. The cards change none of it except olderPapers, which has to be the same object from
 * one redraw to the next.
 */
export interface YachtView {
  profile: VesselProfile;
  name: string;
  chosenPhoto: string | null;
  /** Null until the person has folded or unfolded them. */
  olderPapers: { isOpen: boolean | null };
  picture(photo: VesselPhoto): HTMLElement;
  showPhoto(ref: string): void;
  addPhoto: Action;
  addPaper: Action;
  typeFacts: Action;
}

/**
 * The control itself goes to runAction with the action, so each action here runs on behalf of the
 * button that was pressed.
 */
function heroButton(attributes: Attributes, action: Action, ...content: Content[]): HTMLElement {
  const control = el('button', { type: 'button', ...attributes }, ...content);
  control.addEventListener('click', () => runAction(control, action));
  return control;
}

/**
 * The pressed state compares objects, not refs, so shown must come from this same list of photos.
 * If it is beyond the first three, none of the buttons is pressed.
 */
function thumbnails(view: YachtView, shown: VesselPhoto | undefined): HTMLElement {
  const { photos, readOnly } = view.profile;
  const buttons = photos.slice(0, THUMBNAILS).map((photo) => {
    const name = photo.name ?? 'Photo';
    const attributes = { class: 'yp-thumb', title: name, 'aria-label': `Show ${name}`, 'data-key': photo.ref };
    const show = () => view.showPhoto(photo.ref);
    return heroButton({ ...attributes, 'aria-pressed': String(photo === shown) }, show, view.picture(photo));
  });
  const add = {
    class: 'yp-thumb',
    title: 'Add a photo of her',
    'aria-label': 'Add a photo of her',
    'data-key': 'photo',
  };
  // A read-only profile can still switch between photos but gets no button to add one.
  return row({}, buttons, !readOnly && heroButton(add, view.addPhoto, '+'));
}

/**
 * The place pill opens the voyage without a day, which lets that screen find the last day that
 * places her. The second pill is there only when an address is known.
 */
function pills({ mcId, track, marineTrafficUrl }: VesselProfile): HTMLElement {
  const dot = el('span', { class: 'yp-dot', 'data-live': flag(isLive(track)) });
  const title = 'Her page on MarineTraffic (opens in the browser — their photos and data are theirs)';
  return row(
    { wrap: true },
    heroButton({ class: 'yp-pill', 'data-key': 'place' }, () => openVoyage(mcId), dot, placePill(track)),
    marineTrafficUrl &&
      heroButton({ class: 'yp-pill', title }, () => bridge.openExternal(marineTrafficUrl), 'View on MarineTraffic ↗'),
  );
}

export function hero(view: YachtView): HTMLElement {
  const { profile } = view;
  // A chosen photo that is no longer in the list falls back to the first one. With no photos this
  // is undefined: the picture is left out, but photoLabel still supplies a text.
  const shown = profile.photos.find(({ ref }) => ref === view.chosenPhoto) ?? profile.photos[0];
  const { above, below } = heroLines(profile);
  // The lines may be cut to fit, so each repeats its full text as a title.
  const words = el(
    'div',
    { class: 'yp-words' },
    el('div', { class: 'yp-kind k-truncate', title: above }, above),
    el('h1', { class: 'k-truncate', title: view.name }, view.name),
    below && el('div', { class: 'k-truncate', title: below }, below),
  );
  return el(
    'header',
    { class: 'yp-hero' },
    shown && view.picture(shown),
    row(
      { justify: 'space-between', align: 'start' },
      el('span', { class: 'yp-pill' }, truncated(photoLabel(shown, profile.readOnly))),
      thumbnails(view, shown),
    ),
    row({ justify: 'space-between', align: 'end', wrap: true }, words, pills(profile)),
  );
}

/**
 * Shown only while being a vessel is a guess from the name, and only to somebody who can add the
 * paper that would settle it.
 */
export function guessBanner({ profile, addPaper }: YachtView): HTMLElement | null {
  if (profile.entity.source !== 'inferred' || profile.readOnly) return null;
  return banner({
    text: 'Looks like a vessel — read from the company’s name. Add her Certificate of Registry and Tolvik confirms it from her papers.',
    actions: button(ADD_REGISTRY, { onClick: addPaper }),
  });
}

/**
 * Labels the element it was given and returns that same one, so it can wrap a card in place.
 */
function named(label: string, element: HTMLElement): HTMLElement {
  element.setAttribute('aria-label', label);
  return element;
}

/**
 * The action may be false, as it is for a read-only profile, and then the sentence stands alone.
 */
function foot(sentence: string, action: Content): HTMLElement {
  return row({ justify: 'space-between', gap: 3, class: 'yp-foot' }, muted(sentence), action);
}

/**
 * A fact with a value is shown with its chips. One without gets the words for a missing fact and,
 * where the row offers it, a link that adds a paper. Typing a fact needs both a profile that is
 * not read-only and the separate permission mayTypeFacts.
 */
export function particularsCard({ profile, name, addPaper, typeFacts }: YachtView): HTMLElement {
  const { rows, subtitle, missing } = particularsOf(profile);
  const lines = rows.map(({ label, value, chips, add }) => {
    const content = value
      ? [el('span', {}, value), row({ wrap: true, gap: 1 }, chips.map(wordsChip))]
      : [toned('warn', missing), add && linkButton(add, addPaper, { attributes: { 'data-key': label } })];
    return el('div', {}, el('dt', {}, label), el('dd', {}, content));
  });
  const title = 'For a fact that is in none of her papers — what a paper says cannot be typed over';
  const footer = foot(
    `Every fact and every document is kept with ${name} on ${SERVICE_NAME} — a new Mac or person starts complete.`,
    !profile.readOnly &&
      profile.mayTypeFacts &&
      button('Type a fact', { title, onClick: typeFacts, attributes: { 'data-key': 'type' } }),
  );
  return named(
    'Particulars',
    card({ title: 'Read from her documents', subtitle, footer }, el('dl', { class: 'yp-facts' }, lines)),
  );
}

/**
 * Without a hosted address the title is plain text, since there is nothing to open. An expiry
 * without a tone needs no attention and is muted.
 */
function paperLine(paper: VesselPaper): HTMLElement {
  const { title, hostedUrl } = paper;
  const { text, tone } = expiryWords(paper);
  return row(
    { justify: 'space-between', class: 'yp-paper' },
    hostedUrl ? linkButton(title, () => bridge.openExternal(hostedUrl), { title: 'Open the paper' }) : truncated(title),
    tone ? toned(tone, text) : muted(text),
  );
}

/**
 * The first eight papers are always in view and the rest go into a fold. Until the person has
 * decided, the fold starts open if a paper inside has an expiry worth a tone, so that a warning is
 * not hidden.
 */
export function papersCard({ profile: { papers, readOnly }, addPaper, olderPapers }: YachtView): HTMLElement {
  const footer = foot(
    'Add any certificate and Tolvik reads her facts from it.',
    !readOnly && button('Add a paper', { onClick: addPaper, attributes: { 'data-key': 'paper' } }),
  );
  const lines =
    papers.length > 0 ? el('div', {}, papers.slice(0, PAPERS_SHOWN).map(paperLine)) : muted('No papers of hers yet');
  const others = papers.slice(PAPERS_SHOWN);
  // The oldest are the first to end.
  const isOpen = olderPapers.isOpen ?? others.some((paper) => expiryWords(paper).tone !== null);
  // Eleven papers give "3 older". With eight or fewer the fold is still built, but it is left out
  // of the content below.
  const older = disclosure({ summary: `${others.length} older`, open: isOpen }, el('div', {}, others.map(paperLine)));
  // Written into the object that the view holds, so the next redraw keeps the fold as it was. A
  // stored false counts as a decision too, because only null lets the expiry words decide.
  older.addEventListener('toggle', () => Object.assign(olderPapers, { isOpen: older.open }));
  const content = [lines, others.length > 0 && older];
  return named('Documents that tell her story', card({ title: 'Her papers', footer }, content));
}
