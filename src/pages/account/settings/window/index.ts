/** The Settings window: a rail of rooms, and the room that is shown, drawn afresh each time. */
import './settings.css';
import { Bell, Building2, CircleUser, FileText, Info, Landmark, Laptop } from 'lucide';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { type Icon, icon } from '#pages/kit/icon';
import { until } from '#pages/kit/lifetime';
import { openSheet } from '#pages/kit/sheets';
import { muted } from '#pages/kit/text';
import { getStatus, onSession } from '../../identity';
import { hasLapsed } from '../../identity/words';
import { drawAbout } from '../about';
import { drawBanks } from '../banks';
import { drawCompanies } from '../companies';
import { drawDocs } from '../documents';
import { drawNotify } from '../notifications';
import { drawMac } from '../this-mac';
import { drawYou } from '../you';
import type { RoomContext } from './blocks';
import { rememberPlace } from './place';

export type RoomId = 'you' | 'mac' | 'companies' | 'banks' | 'docs' | 'notify' | 'about';

interface Room {
  id: RoomId;
  name: string;
  hint: string;
  icon: Icon;
  /**
   * May answer at once or with a promise. A throw and a rejection are both caught by `draw` and
   * shown as a sentence in the room.
   */
  draw(ctx: RoomContext): Promise<void> | void;
}

/**
 * The one window that is open, or null. While it is set, opening settings again only changes the
 * room in it.
 */
let open: { show(id: RoomId): void } | null = null;

function rooms(): Room[] {
  return [
    { id: 'you', name: 'You', hint: 'Account and sign-in', icon: CircleUser, draw: drawYou },
    { id: 'mac', name: 'This Mac', hint: 'Look and devices', icon: Laptop, draw: drawMac },
    {
      id: 'companies',
      name: 'Companies & people',
      hint: 'Details, VAT and team',
      icon: Building2,
      draw: drawCompanies,
    },
    { id: 'banks', name: 'Banks', hint: 'Connections and payments', icon: Landmark, draw: drawBanks },
    { id: 'docs', name: 'Documents & AI', hint: 'Reading and filing', icon: FileText, draw: drawDocs },
    { id: 'notify', name: 'Notifications', hint: 'Alerts and quiet hours', icon: Bell, draw: drawNotify },
    { id: 'about', name: 'About', hint: 'Version and help', icon: Info, draw: drawAbout },
  ];
}

/** Opens the window at a room, or shows that room in the window that is open. */
export function openSettingsModal(room: RoomId = 'you'): void {
  // `first` decides only which rail button gets the focus in a new window. A window that is
  // already open is not built again; the next line changes its room.
  open ??= buildWindow(room);
  open.show(room);
}

/**
 * The sheet, its rail and the empty room body are made once. Later changes of room refill `body`
 * and move the mark on the rail.
 */
function buildWindow(first: RoomId): { show(id: RoomId): void } {
  let shown: Room | null = null;
  /** Outlives a redraw that is overtaken by the next, while the room is still half empty. */
  let returnToPlace: (() => void) | null = null;
  // An unused controller to begin with, so that `draw` can abort the previous one without asking
  // whether there was any.
  let drawing = new AbortController();
  const body = el('div', { tabindex: 0, role: 'region' });
  const entries = rooms().map((room) => ({ room, control: railButton(room, () => show(room.id)) }));
  // `sheet` is made further down, from the card that holds this button, so it is looked up at the
  // click and not here.
  const close = () => sheet.close();
  const card = el(
    'div',
    { class: 'modal tc-settings' },
    el(
      'nav',
      { 'aria-label': 'Settings rooms' },
      el('h2', {}, 'Settings'),
      entries.map(({ control }) => control),
    ),
    body,
    el('div', { class: 'sheet-footer' }, button('Done', { kind: 'primary', onClick: close })),
  );
  const focus = entries.find(({ room }) => room.id === first)?.control;
  const sheet = openSheet({ card, label: 'Settings', focus });

  function show(id: RoomId): void {
    // A remembered place belongs to the earlier drawing of a room. Choosing a room drops it, and
    // the room starts at its top.
    returnToPlace = null;
    for (const { room, control } of entries) {
      control.ariaCurrent = room.id === id ? 'true' : null;
      if (room.id === id) void draw(room);
    }
  }

  function repaint(): void {
    if (!shown) return;
    // The first note wins. If a second repaint comes while the first is still waiting for data,
    // the body is half empty and the focused control is gone, so a new note would record the wrong
    // place.
    returnToPlace ??= rememberPlace(body);
    void draw(shown);
  }

  async function draw(room: Room): Promise<void> {
    shown = room;
    // Aborting comes before the body is emptied, so the earlier drawing finds `alive()` false from
    // here on and can keep its late blocks out of this room.
    drawing.abort();
    drawing = new AbortController();
    // Kept per call, because `drawing` is replaced by the next one. Read later, `drawing.signal`
    // would be that of the newer room.
    const { signal } = drawing;
    body.replaceChildren();
    Object.assign(body, { className: `tc-room ${room.id}`, ariaLabel: room.name, scrollTop: 0 });
    try {
      await room.draw({ body, signal, alive: () => !signal.aborted, repaint, close });
    } catch (error) {
      const sentence = `This room could not be drawn — ${ipcErrorText(error)}`;
      // The failure of an overtaken drawing is dropped, since `body` then belongs to another
      // drawing.
      if (!signal.aborted) body.append(el('div', { class: 'sheet-error', role: 'alert' }, sentence));
    }
    // An overtaken drawing leaves `returnToPlace` alone, so that the drawing that replaced it can
    // still use it.
    if (signal.aborted) return;
    returnToPlace?.();
    returnToPlace = null;
  }

  // The banner over this window signs in again.
  let isLapsed = hasLapsed(getStatus());
  const followSignIn = () => {
    // Session news that leaves the lapse as it was must not redraw the room under the person's
    // hands. Past this line the two values differ, so flipping the flag brings it up to date.
    if (hasLapsed(getStatus()) === isLapsed) return;
    isLapsed = !isLapsed;
    repaint();
  };
  // The end of the sheet ends everything tied to it: the pending drawing is aborted, a late
  // `repaint` finds no room, and the next opening builds a new window.
  until(sheet.signal, onSession(followSignIn), () => {
    drawing.abort();
    shown = null;
    open = null;
  });
  return { show };
}

function railButton(room: Room, onClick: () => void): HTMLButtonElement {
  const control = el('button', { type: 'button' }, icon(room.icon), el('span', {}, room.name), muted(room.hint));
  control.addEventListener('click', onClick);
  return control;
}
