/** The screen that follows a first sign-in and shows each company arriving on this Mac. It only watches the core. */
import './setting-up.css';
import type { AccessRecord } from '#core/identity/access';
import type { SignInStatus } from '#core/sign-in/session';
import type { RestoreProgress } from '#core/sync/restore-progress';
import type { VaultProgress } from '#core/sync/vault/progress';
import { orNull } from '#pages/kit/answers';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { row, spacer } from '#pages/kit/layout';
import { delay, until } from '#pages/kit/lifetime';
import { list } from '#pages/kit/list';
import { muted, strong } from '#pages/kit/text';
import { OPEN_ACCOUNT_URL, SERVICE_NAME } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { openCover } from '../cover';
import { mainEmail, nameOrEmail } from '../identity/words';
import { takeWelcomedNewAccount } from '../sign-in/methods/sign-up';
import { heading } from '../sign-in/steps';
import { adminBlock, type CompanyProgress, companyProgress, countWords, followedRows, isHere } from './model';
import { adminView, companyLine, flow, nothingElseToType } from './parts';

const LEDE = `Every company lives on ${SERVICE_NAME} as one encrypted, dated copy: each bank’s ledger with its categories, the documents with their readings and QR codes, notes, budgets, payroll and payments. This Mac downloads that copy, company by company — nothing is read again, and no bank is called.`;
const READING = 'Looking for your companies…';
const NONE_YET = `No companies yet — once a manager gives you access on ${SERVICE_NAME}, they appear here by themselves.`;
const NOT_READ = `Your companies could not be read yet — this Mac asks ${SERVICE_NAME} again by itself.`;
const ASK_AGAIN_MS = 15 * SECOND_MS;

/** Answers the company to open, or null for all of them. */
export async function showSettingUp(status: SignInStatus, godmodeListed: number): Promise<number | null> {
  // A newly made account skips the screen unless a company is already active for it. A list that
  // cannot be read counts as having none, so the answer is null, all companies. God mode goes on
  // to the screen in any case, as it may have listed companies to show.
  if (takeWelcomedNewAccount() && !status.godmode) {
    const access = await orNull(bridge.accountAccessList());
    if (!access?.some(isHere)) return null;
  }
  return new Promise((resolve) => openScreen(status, godmodeListed, resolve));
}

/**
 * Draws the cover and keeps it up to date until the person leaves. `onLeave` is called from
 * leave() alone, so the promise in showSettingUp() stays pending until then.
 */
function openScreen(status: SignInStatus, godmodeListed: number, onLeave: (company: number | null) => void): void {
  /** Null until the list has been read. */
  let rows: AccessRecord[] | null = null;
  // Stands where the company lines would be while there are none: looking at first, then either
  // not read or none yet, as set by readAccess() and load().
  let noneWords = READING;
  // Both maps are filled by id whether or not the company is listed yet, so progress that arrives
  // before the list is not lost.
  const vaults = new Map<number | null, VaultProgress>();
  const restores = new Map<number | null, RestoreProgress>();
  // Works the progress out at each call from the maps, so no derived state has to be kept in step
  // with them.
  const progressOf = (company: AccessRecord): CompanyProgress =>
    companyProgress(company, vaults.get(company.managedClientId), restores.get(company.managedClientId));

  const head = el('div');
  const lines = list();
  const count = el('span', { class: 'k-muted', role: 'status' });
  const admin = el('div', { class: 'tca-slot' });
  const picture = flow();
  const reassurance = nothingElseToType();
  const startNote = muted(
    'You can start now — each company opens as soon as its ledger is here. Documents keep arriving in the background.',
  );
  const openButton = button('Open', { kind: 'primary', size: 'large', onClick: openFirst });
  const allButton = button('All companies', { size: 'large', onClick: () => leave(null) });
  const name = nameOrEmail(status.person);
  const card = el(
    'div',
    { class: 'tcs-card tcu-card' },
    row({}, avatar(name, { size: 24 }), muted(`Signed in as ${name}`)),
    [head, picture, lines, startNote, row({}, openButton, allButton, spacer(), count), admin, reassurance],
  );
  const foot = el('div', { class: 'tcs-foot' }, `No bank is contacted here — everything comes from ${SERVICE_NAME}`);
  const cover = openCover('Setting up your companies', 'tc-setting-up', card, foot);

  function leave(company: number | null): void {
    cover.close();
    onLeave(company);
  }

  // With a list that was read and is empty, the button opens the account page and the cover stays.
  // With companies it leaves to the first one. While the list is unread it would leave to all
  // companies, but paint() hides the button then.
  function openFirst(): Promise<void> | void {
    return rows?.length === 0 ? bridge.openExternal(OPEN_ACCOUNT_URL) : leave(rows?.[0]?.managedClientId ?? null);
  }

  function paint(): void {
    const shown = rows ?? [];
    const [first] = shown;
    // Needs a list that was really read: while rows is null this is false and the ordinary heading
    // stays, with noneWords beneath it. A god-mode person with listed companies does not count as
    // empty either, even without a row of their own.
    const isEmpty = rows?.length === 0 && !(status.godmode && godmodeListed > 0);
    fill(head, isEmpty ? emptyHeading(status) : heading('Bringing your companies to this Mac', LEDE));
    fill(lines, first ? shown.map((company) => companyLine(company, progressOf(company))) : muted(noneWords));
    for (const part of [picture, lines, startNote, reassurance]) part.hidden = isEmpty;
    count.textContent = countWords(shown.filter((company) => progressOf(company).ready).length, shown.length);
    // Shown with no first company only when the screen is empty, because the button then leads to
    // the account page.
    openButton.hidden = !first && !isEmpty;
    setButtonLabel(openButton, first ? `Open ${first.companyName || 'company'}` : 'Open a company account');
    setButtonLabel(allButton, isEmpty ? 'Continue' : 'All companies');
  }

  /** A sign-in succeeds even when the companies cannot be read after it, so an empty list may only be unread. */
  async function readAccess(): Promise<AccessRecord[] | null> {
    const access = await orNull(bridge.accountAccessList());
    // Only an empty list is doubted. It is refreshed once and, if that succeeds, read again; the
    // second answer is taken as it is, so an empty one then truly means no companies.
    if (access?.length !== 0) return access;
    const refreshed = await orNull(bridge.companiesRefresh());
    if (refreshed?.ok) return orNull(bridge.accountAccessList());
    // Answering null leaves rows untouched, so the screen says the companies are unread and not
    // that there are none. load() runs again after 15 seconds, on a timer tied to the cover's
    // signal.
    noneWords = NOT_READ;
    delay(cover.signal, ASK_AGAIN_MS, () => void load());
    return null;
  }

  async function load(): Promise<void> {
    const access = await readAccess();
    if (!access) return paint();
    noneWords = NONE_YET;
    // Set before the progress is asked for, so that an event arriving during the waits below
    // already paints the companies.
    rows = followedRows(access);
    for (const { managedClientId: id } of rows) {
      // followedRows() has dropped the null ids, so this test is there for the type. The companies
      // are asked one after another.
      const progress = id === null ? null : await orNull(bridge.vaultProgress(id));
      // An event that came meanwhile is newer than this answer.
      if (progress && !vaults.has(id)) vaults.set(id, progress);
    }
    // Takes the whole access list and not rows, because followedRows() has removed the very
    // records that the admin block lists: the lazy ones and those held through god mode.
    fill(admin, adminView(adminBlock(status, godmodeListed, access)));
    paint();
    // Has to follow paint(), which decides whether the open button is hidden; focus then goes to
    // the button that can be seen.
    (openButton.hidden ? allButton : openButton).focus({ preventScroll: true });
  }

  // Registered before load() starts, so that no event between its first request and its answers is
  // missed. Each event replaces the company's earlier progress as a whole and repaints the screen.
  until(
    cover.signal,
    bridge.onRestoreProgress((id, progress) => {
      restores.set(id, progress);
      paint();
    }),
    bridge.onVaultProgress((progress) => {
      vaults.set(progress.managedClientId, progress);
      paint();
    }),
  );
  // Shows the looking words at once, while load() is still waiting for its first answer.
  paint();
  void load();
}

/**
 * Names the address a manager would have to invite, and falls back to general words when the
 * person has no main email.
 */
function emptyHeading({ person }: SignInStatus): HTMLElement {
  return heading(
    'You’re in — no companies yet',
    `Your ${SERVICE_NAME} account works. A company appears here by itself once a manager of your company invites `,
    strong(mainEmail(person) || 'your email'),
    ' — or open a company account of your own.',
  );
}
