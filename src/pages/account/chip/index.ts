/** The signed-in person's button at the foot of the sidebar, and its menu. */
import './chip.css';
import { CircleUser, KeyRound, Laptop, LogOut, RotateCw, ShieldCheck, Wallet } from 'lucide';
import { orNull } from '#pages/kit/answers';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import type { Action } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';
import { type MenuEntry, type MenuItem, menuEntry, openMenu as openKitMenu } from '#pages/kit/menu';
import { strong, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { region } from '#pages/navigation/frame';
import { canRenewByPasskey, getStatus, getStepUp, onSession, reloadIdentity } from '../identity';
import { openSignIn } from '../identity/opener';
import { openMyPersonalAccount, personalEntry } from '../identity/personal-entry';
import { nameOrEmail } from '../identity/words';
import { openSignInMethodsSheet } from '../settings/passkeys/methods';
import { openSettingsModal } from '../settings/window';
import { openStepUpSheet } from '../step-up';
import { whenOf } from '../times';
import { paintBanner } from './banner';
import { openSignOut } from './sign-out';
import { chipWords, extraLabel, refreshWords, stepUpEntry } from './words';

/**
 * Shared by later openings of the menu; entries are added here and none is taken out.
 */
const extras: MenuItem[] = [];

/**
 * Puts the chip in the place of an existing sidebar element, which must be on the page by then,
 * and repaints chip and banner on session changes. The direct paint at the end fills the chip
 * without waiting for such a change.
 */
export function initAccountChip(): void {
  const chip = el('button', { type: 'button', id: 'tc-account', 'aria-haspopup': 'menu', 'aria-expanded': 'false' });
  chip.addEventListener('click', () => void openMenu(chip));
  region('btn-add-client').replaceWith(chip);
  onSession(() => paintChip(chip));
  onSession(paintBanner);
  paintChip(chip);
}

/** Adds an entry to the account menu, from its next opening. */
export function addAccountMenuItem(label: string, action: Action, icon?: Icon): void {
  extras.push({ label: extraLabel(label), icon, onSelect: action });
}

/**
 * May run before there is a status, so the words and the avatar have to cope with a missing
 * person.
 */
function paintChip(chip: HTMLElement): void {
  const status = getStatus();
  const { state, name, title, label } = chipWords(status, getStepUp());
  Object.assign(chip, { title, ariaLabel: label });
  chip.dataset.state = state;
  fill(chip, avatar(nameOrEmail(status?.person), { size: 22 }), el('span', { class: 'k-truncate' }, name));
}

/** A second click on the chip closes the menu. */
async function openMenu(chip: HTMLElement): Promise<void> {
  // Right after the start nobody knows yet who is signed in.
  if (!getStatus()) await reloadIdentity();
  // Read after the reload. If there is still nobody, the click leads to signing in instead of a
  // menu.
  const person = getStatus()?.person;
  if (!person) {
    openSignIn();
    return;
  }
  const menu = openKitMenu(chip, menuEntries(), { label: 'Account', attributes: { class: 'tca-menu' } });
  // No menu comes back when this click closed the open one.
  if (!menu) return;
  const name = nameOrEmail(person);
  const head = el(
    'div',
    { class: 'tca-menu-head', role: 'presentation' },
    avatar(name, { size: 32 }),
    strong(truncated(name)),
  );
  menu.element.prepend(head);
  // These entries wait for an answer, so the menu opens without them. Each goes directly under the
  // head, which places the later arrival above the earlier, and is dropped if the menu's signal
  // was aborted meanwhile.
  for (const late of [personalMenuEntry(), methodsMenuEntry()]) {
    void late.then((entry) => {
      const item = menuEntry(entry);
      if (item && !menu.signal.aborted) head.after(item);
    });
  }
}

/** The view-only edition has no people operations, and so no rooms for the profile and the devices. */
function offersPeople(): boolean {
  return Object.hasOwn(bridge, 'peopleCall');
}

/**
 * Built anew at each opening, so that the step-up state and the time of the last refresh are
 * current. A condition that fails leaves a falsy entry in the list.
 */
function menuEntries(): MenuEntry[] {
  const renewal = stepUpEntry(getStepUp(), canRenewByPasskey());
  return [
    offersPeople() && { label: 'My profile', icon: CircleUser, onSelect: () => openSettingsModal('you') },
    offersPeople() && { label: 'This Mac & devices', icon: Laptop, onSelect: () => openSettingsModal('mac') },
    {
      label: 'Refresh my companies',
      icon: RotateCw,
      hint: whenOf(getStatus()?.lastRefreshAt),
      onSelect: refreshCompanies,
    },
    renewal && { ...renewal, icon: ShieldCheck, onSelect: openStepUpSheet },
    ...extras,
    'separator',
    { label: 'Sign out…', icon: LogOut, onSelect: () => openSignOut() },
  ];
}

async function personalMenuEntry(): Promise<MenuEntry> {
  const offer = await personalEntry();
  return offer && { label: offer.label, icon: Wallet, onSelect: openMyPersonalAccount };
}

async function methodsMenuEntry(): Promise<MenuEntry> {
  // Where people operations exist the bridge is not asked, and this entry is left out of the menu.
  const isOffered = !offersPeople() && (await orNull(bridge.signinMethodsOffered()));
  return isOffered && { label: 'Sign-in methods…', icon: KeyRound, onSelect: openSignInMethodsSheet };
}

async function refreshCompanies(): Promise<void> {
  const answer = await orNull(bridge.companiesRefresh());
  // Reloads even after a failed refresh, so that the page shows what the core now knows.
  await reloadIdentity();
  toast(refreshWords(answer), { tone: answer?.ok ? 'info' : 'error' });
}
