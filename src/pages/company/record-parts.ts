/** What the Structure and Assets tabs share: a list of shared records with one form open among them at a time. */
import './records.css';
import type { NetworkRecord } from '#core/sharing/records/local';
import { can } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { markInvalid, onEnterKey } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { coalesced, until } from '#pages/kit/lifetime';
import { listRow } from '#pages/kit/list';
import { sinceOpened } from '#pages/kit/opened';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { errorLine } from '#pages/kit/sheets/card';
import type { Surface } from '#pages/kit/surfaces';
import { toastError } from '#pages/kit/toast';
import { leaving, settle } from '#pages/kit/unsaved';
import { SERVICE_NAME } from '#shared/addresses';

export interface RecordScreen<Form> {
  mcId: number;
  /** The form that is open. */
  form: Form | null;
  open(form: Form | null): void;
  /** Closes the form and reads again. */
  saved(): Promise<void>;
  reload(): Promise<void>;
}

interface ScreenOptions<Facts, Form> {
  mcId: number;
  signal: AbortSignal;
  load(): Promise<Facts>;
  draw(facts: Facts, screen: RecordScreen<Form>): Content;
  /** Whether a change of records calls for another read. */
  concerns(mcId: number, kind: string): boolean;
}

/** While a form is open, changes from elsewhere wait until it closes, so nothing typed is lost. */
export async function mountRecordScreen<Facts, Form>(
  { root, onEscape }: Surface,
  { mcId, signal, load, draw, concerns }: ScreenOptions<Facts, Form>,
): Promise<void> {
  let facts = await load();
  /** The control that last had the focus outside a form, which gets it back when the form closes. */
  let focusKey: string | undefined;

  function paint(): void {
    if (signal.aborted) return;
    const focused = document.activeElement;
    const hadFocus = focused instanceof HTMLElement && root.contains(focused);
    if (hadFocus) focusKey = focused.dataset.key ?? focusKey;
    fill(root, draw(facts, screen));
    if (screen.form) root.querySelector<HTMLElement>('[data-first]')?.focus();
    else if (hadFocus && focusKey) root.querySelector<HTMLElement>(`[data-key="${CSS.escape(focusKey)}"]`)?.focus();
  }

  const read = coalesced(async () => {
    facts = await load();
  });
  const screen: RecordScreen<Form> = {
    mcId,
    form: null,
    open(form) {
      const show = () => {
        screen.form = form;
        paint();
      };
      // It takes the place of the one that is open.
      if (form) leaving(root, show);
      else show();
    },
    async saved() {
      const { form } = screen;
      await read();
      if (screen.form === form) screen.open(null);
    },
    async reload() {
      await read();
      if (!screen.form) paint();
    },
  };

  if (signal.aborted) return;
  onEscape(() => screen.form && screen.open(null));
  paint();
  until(
    signal,
    bridge.onRecordsChanged((changed, kind) => concerns(changed, kind) && void screen.reload()),
  );
}

/** The core refuses everybody else, after a whole form. */
function mayEdit({ mcId }: { mcId: number }): boolean {
  return can(mcId, 'people.admin');
}

export function addButton<Form>(screen: RecordScreen<Form>, label: string, form: Form, kind?: 'primary'): Content {
  const onClick = () => screen.open(form);
  return mayEdit(screen) && button(label, { kind, onClick, attributes: { 'data-key': label } });
}

interface RowOptions {
  stored: NetworkRecord;
  /** Completes "Edit …" and "Remove …". */
  name: string;
  start: Content;
  title: Content;
  subtitle: Content;
  facts: Content;
  onEdit(): void;
  removal: { title: string; message: string; failed: string };
}

export function recordRow<Form>(screen: RecordScreen<Form>, options: RowOptions): HTMLElement {
  const { stored, name, start, title, subtitle, facts, onEdit, removal } = options;

  async function remove(): Promise<void> {
    if (!(await confirmSheet({ ...removal, confirmLabel: 'Remove', danger: true }))) return;
    try {
      await bridge.recordsDelete(screen.mcId, stored.recordId);
    } catch (error) {
      return toastError(error, removal.failed);
    }
    await screen.reload();
    // With a form open the screen is not drawn again.
    line.remove();
  }

  const action = (label: string, onClick: () => unknown) => {
    const attributes = { 'aria-label': `${label} ${name}`, 'data-key': `${label} ${stored.recordId}` };
    return button(label, { kind: 'quiet', size: 'small', onClick, attributes });
  };
  const waiting =
    stored.pending && chip('waiting to sync', 'warn', { title: `Saved on this Mac, not yet on ${SERVICE_NAME}` });
  const actions = mayEdit(screen) && row({ gap: 0 }, action('Edit', onEdit), action('Remove', remove));
  const end = [waiting, facts, actions].flat();
  const line = listRow({ start, title, subtitle, end, wrap: true });
  line.toggleAttribute('data-pending', stored.pending);
  return line;
}

/** Why a form cannot be saved, and perhaps the field that it is about. */
export interface Objection<Field> {
  error: string;
  field?: Field;
}

interface FormOptions<Field extends string> {
  label: string;
  saveLabel: string;
  kind: 'relation' | 'asset';
  /** The record that is edited; null for a new one. */
  stored: NetworkRecord | null;
  fields: Record<Field, HTMLElement>;
  check(): { body: object } | Objection<Field>;
}

export function recordForm<Form, Field extends string>(
  screen: RecordScreen<Form>,
  { label, saveLabel, kind, stored, fields, check }: FormOptions<Field>,
  ...content: Content[]
): HTMLElement {
  const error = errorLine();
  const values = sinceOpened(stored?.body ?? null, () => {
    const checked = check();
    return 'error' in checked ? {} : checked.body;
  });

  async function save(): Promise<void> {
    error.show(null);
    const checked = check();
    if ('error' in checked) {
      error.show(checked.error);
      if (checked.field) markInvalid(fields[checked.field], () => error.show(null));
      return;
    }
    const { opened, ...body } = values();
    try {
      await bridge.recordsSave(screen.mcId, kind, { recordId: stored?.recordId, body, opened });
    } catch (failure) {
      return error.show(ipcErrorText(failure, 'Could not save.'));
    }
    settle(form);
    if (form.isConnected) await screen.saved();
  }

  const saveButton = button(saveLabel, { kind: 'primary', onClick: save });
  const buttons = row({ justify: 'end' }, button('Cancel', { onClick: () => screen.open(null) }), saveButton);
  const form = el('div', { class: 'cr-form', role: 'group', 'aria-label': label }, ...content, error, buttons);
  for (const input of form.querySelectorAll('input')) onEnterKey(input, () => saveButton.click());
  return form;
}

/** The attribute of the control that takes the focus when its form opens. */
export const FOCUSED_FIRST = { 'data-first': '' };
