/** What every room is drawn with. */

import { companyRows } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { toggle } from '#pages/kit/choice';
import { type Content, el } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { headingRow } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { SERVICE_NAME, SUPPORT_EMAIL } from '#shared/addresses';
import { mailtoLink } from '#shared/mailto';

export interface RoomContext {
  body: HTMLElement;
  /** Fires when the room is drawn again, another is shown or the window closes. */
  signal: AbortSignal;
  /** Check it after every wait: an answer that comes late must add nothing. */
  alive(): boolean;
  repaint(): void;
  close(): void;
}

export interface RoomCompany {
  id: number;
  name: string;
  uid: string | null;
}

export const NOT_ASKED = `${SERVICE_NAME} could not be asked — try again when this Mac is online.`;

/** The company last chosen in any room. It outlives the window. */
let picked: number | null = null;

export function roomCompanies(): RoomCompany[] {
  return companyRows().map(({ id, label, uid }) => ({ id, name: label, uid }));
}

export function startCompany(companies: readonly RoomCompany[]): RoomCompany | null {
  return companies.find(({ id }) => id === picked) ?? companies[0] ?? null;
}

export function companyPicker(
  companies: readonly RoomCompany[],
  value: number,
  onPick?: (id: number) => void,
): HTMLSelectElement {
  const choices = companies.map(({ id, name }) => ({ value: String(id), label: name }));
  return select(choices, {
    label: 'Company',
    value: String(value),
    onChange(chosen) {
      picked = Number(chosen);
      onPick?.(picked);
    },
  });
}

/** Adds to the room, unless it has been left meanwhile. */
export function add({ body, alive }: RoomContext, ...content: Content[]): void {
  if (alive()) body.append(...content.flat().filter((part) => part instanceof Node));
}

export function roomHeader(title: string, subtitle: string, actions?: Content): HTMLElement {
  return headingRow('h2', { title, subtitle, actions });
}

/** Heads a room about one company, which can be changed there. Null where this Mac has none. */
export function companyRoom(ctx: RoomContext, title: string, subtitle: string): RoomCompany | null {
  const companies = roomCompanies();
  const company = startCompany(companies);
  add(ctx, roomHeader(title, subtitle, company && companyPicker(companies, company.id, ctx.repaint)));
  return company;
}

/** A card of one line: a title, its hint and a control. */
export function lineCard(title: Content, hint: Content, end?: Content, start?: Content): HTMLElement {
  return card({ flush: true, class: 'tcr-line' }, listRow({ start, title, subtitle: hint, end, wrap: true }));
}

/** Stands where a list or a value is missing. */
export function emptyLine(...content: Content[]): HTMLElement {
  return el('p', { class: 'tcr-empty' }, ...content);
}

export function askingLine(): HTMLElement {
  return emptyLine(`Asking ${SERVICE_NAME}…`);
}

/** A button that closes the window before it leads to another screen. */
export function leaveButton(
  ctx: RoomContext,
  label: string,
  go: Action,
  kind?: 'primary' | 'caution',
): HTMLButtonElement {
  return button(label, {
    kind,
    onClick() {
      ctx.close();
      return go();
    },
  });
}

/** A change that fails turns the switch back and is shown in a toast. */
export function switchEl(
  on: boolean,
  label: string,
  onChange: (next: boolean) => Promise<unknown>,
  disabled = false,
): HTMLElement {
  const change = (next: boolean) =>
    onChange(next).catch((error: unknown) => {
      throw new Error(ipcErrorText(error, 'Could not change it'));
    });
  return toggle(label, { checked: on, disabled, labelHidden: true, onChange: change });
}

/** Opens a new e-mail to the maker's support in the system's mail program. */
export function mailto(subject: string, body?: string): Promise<void> {
  return bridge.openExternal(mailtoLink(SUPPORT_EMAIL, subject, body));
}
