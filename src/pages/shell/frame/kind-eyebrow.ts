/** The company's kind, beside the crumb of whichever panel is in use. */

import { openCompanyCard } from '#pages/company/card/open';
import { onCompanyChanged } from '#pages/company/changed';
import { readProfile } from '#pages/company/kind/profile';
import { kindEyebrowWords } from '#pages/company/kind/words';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { eyebrowOf } from './head';

/**
 * Shows the company's kind in one element that moves between the bank panel's eyebrow and the
 * module panel's. Setting the header records the company and starts a paint, and later changes to
 * companies, records or sync paint again. Painting waits for the profile, so a running number lets
 * only the latest paint take effect. Where the words ask for a link, a click opens the company
 * card and scrolls to its kind line.
 */
const LOOK_EVERY_MS = 100;
/**
 * With 100 ms between looks, the search gives up after about three seconds.
 */
const LOOKS = 30;

let kindEb: HTMLElement | undefined;
let kindCompany: number | null = null;
/**
 * Raised by every paint; a paint whose number is no longer the current one has been overtaken.
 */
let kindSeq = 0;

export function setHeaderKind(company: number | null, { bank }: { bank: boolean }): void {
  kindEb ??= makeEyebrow();
  // Hides the previous company's word while the new profile is being read. For the same company it
  // stays visible, which avoids a flicker.
  if (company !== kindCompany) kindEb.hidden = true;
  kindCompany = company;
  // Appending an element that is already in the page moves it, so the kind never shows in both
  // panels.
  eyebrowOf(bank).append(kindEb);
  void paintKind(kindEb);
}

function makeEyebrow(): HTMLElement {
  const element = el('span', { id: 'tc-kind', class: 'tc-kind-eb', hidden: '' });
  const repaint = () => void paintKind(element);
  onCompanyChanged(element, repaint);
  // The company is ignored: a changed profile of any company reads the current one again, which
  // costs a read but changes nothing wrongly.
  bridge.onRecordsChanged((_company, kind) => {
    if (kind === 'account_profile' || kind === '*') repaint();
  });
  bridge.onNetworkSyncChanged(repaint);
  return element;
}

async function paintKind(element: HTMLElement): Promise<void> {
  kindSeq += 1;
  const turn = kindSeq;
  // Taken before the wait, so that the profile and the link belong to the same company even if
  // another is set meanwhile.
  const company = kindCompany;
  const profile = company === null ? null : await readProfile(company);
  // If company A's profile arrives after B was set, A's turn is 1 and the counter is 2, so A's
  // answer is dropped.
  if (turn !== kindSeq) return;
  const words = profile && kindEyebrowWords(profile);
  element.hidden = !words?.word;
  // Without a company or a word the element is emptied as well as hidden.
  if (company === null || !words?.word) return fill(element);
  const { word, link, unset, tip } = words;
  element.classList.toggle('unset', unset);
  fill(
    element,
    el('span', { class: 'tc-kind-dot', 'aria-hidden': 'true' }, '·'),
    link ? kindLink(company, word, unset, tip) : el('span', { class: 'tc-kind-word', title: tip }, word),
  );
}

function kindLink(company: number, word: string, unset: boolean, title: string): HTMLElement {
  const label = unset
    ? 'Choose the kind of company — opens the company card'
    : `Kind of company: ${word}. Change it on the company card`;
  const link = el('button', { type: 'button', class: 'tc-kind-link', title, 'aria-label': label }, word);
  link.addEventListener('click', () => openKindPlace(company));
  return link;
}

function openKindPlace(company: number): void {
  openCompanyCard(company);
  revealKindLine(LOOKS);
}

/** The card draws in its own time, so its kind line is looked for a while. */
function revealKindLine(looksLeft: number): void {
  setTimeout(() => {
    const line = document.querySelector('#tc-body .ct-kind, [id="modal-back"] .ct-kind');
    if (line) (line.closest('section') ?? line).scrollIntoView({ block: 'center', behavior: 'smooth' });
    else if (looksLeft > 1) revealKindLine(looksLeft - 1);
  }, LOOK_EVERY_MS);
}
