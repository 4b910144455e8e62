/** The notes of one transaction and what happened to it on the network. */
import './notes-card.css';
import { bridge } from '#pages/kit/bridge';
import { type Action, linkButton } from '#pages/kit/button';
import { type ChipWords, countBadge, plainDot } from '#pages/kit/chip';
import { type Content, el, fill, flag } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row, spacer } from '#pages/kit/layout';
import { coalesced } from '#pages/kit/lifetime';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted, strong, toned, truncated } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { activityWords, type EventWords, type NoteWords, noteWords, syncLine } from './words';
import { noteWriter, type Writer } from './writer';

const EVENTS_READ = 50;

interface NotesContext {
  /** The bank record that the transaction belongs to. */
  managedId: number;
  transferId: string;
}

interface CardWords {
  notes: NoteWords[];
  events: EventWords[];
  sync: ChipWords;
}

/** The card keeps itself current for as long as the slot is in the page. */
export function renderNotesCard(slot: HTMLElement, context: NotesContext): void {
  const { managedId, transferId } = context;
  const card = new NotesCard(context);
  slot.classList.add('notes-card');
  fill(slot, card.root);

  const stops = [
    bridge.onNotesChanged((id, changed) => hear(id === managedId && (!changed || changed === transferId))),
    bridge.onNetworkEventsChanged((id) => hear(id === managedId)),
    bridge.onSyncLogChanged(() => hear(true)),
  ];
  function hear(concernsCard: boolean): void {
    if (!card.root.isConnected) for (const stop of stops) stop();
    else if (concernsCard) void card.load();
  }
  void card.load();
}

class NotesCard {
  readonly root = el('section', { class: 'notes', 'aria-label': 'Notes' });
  readonly load = coalesced(() => this.read());
  private readonly head = row({});
  private readonly body = el('div', { class: 'notes-body' });
  private readonly composer: Writer;
  /** By the note's id. */
  private readonly editors = new Map<string, Writer>();
  private shown: CardWords | null = null;

  constructor(private readonly context: NotesContext) {
    this.composer = noteWriter({
      label: 'New note',
      rows: 2,
      place: `note ${context.managedId} ${context.transferId}`,
      placeholder: 'Add a note for the accountant, the owner or your future self…  ⌘↩ to save',
      saveLabel: 'Save note',
      hint: muted(`Saved to this company’s record on ${SERVICE_NAME}`),
      onSave: (body) => this.add(body),
    });
    this.root.append(this.head, this.composer.root, this.body);
    this.say(muted('Loading…'));
  }

  private async read(): Promise<void> {
    const { managedId, transferId } = this.context;
    try {
      const [notes, events, status] = await Promise.all([
        bridge.notesList(managedId, transferId),
        bridge.networkEvents(managedId, { transferId, limit: EVENTS_READ }),
        bridge.networkStatus(managedId),
      ]);
      const at = now();
      const words = {
        notes: notes.map((note) => noteWords(note, at)),
        events: activityWords(events, at),
        sync: syncLine(status, notes, at),
      };
      if (JSON.stringify(words) !== JSON.stringify(this.shown)) this.paint(words);
      if (events.some(({ readAt }) => !readAt))
        bridge.networkEventsMarkRead(managedId, { transferId }).catch(() => null);
    } catch (error) {
      this.say(toned('bad', ipcErrorText(error)));
    }
  }

  private say(sentence: Content): void {
    this.shown = null;
    this.composer.root.hidden = true;
    fill(this.head, el('h4', {}, 'Notes'));
    fill(this.body, sentence);
  }

  private paint(words: CardWords): void {
    const { notes, events, sync } = words;
    const focused = document.activeElement;
    this.shown = words;
    this.composer.root.hidden = false;
    fill(
      this.head,
      el('h4', {}, 'Notes'),
      notes.length > 0 && countBadge(notes.length, 'neutral'),
      spacer(),
      el('span', { class: 'notes-sync k-muted', title: sync.title }, plainDot(sync.tone), sync.text),
    );
    fill(
      this.body,
      notes.length > 0
        ? notes.map((note) => this.noteView(note))
        : muted(`No notes on this line yet. Anything you or a Lanternwick adds appears here and on ${SERVICE_NAME}.`),
      events.length > 0 && el('ul', { class: 'notes-activity', 'aria-label': 'Activity' }, events.map(eventView)),
    );
    const isEditing = [...this.editors.values()].some(({ root }) => root.contains(focused));
    if (focused instanceof HTMLElement && isEditing) focused.focus();
    else if (focused instanceof HTMLElement && !focused.isConnected) this.focusLink(focused.dataset.key);
  }

  private focusLink(key: string | undefined): void {
    if (key) this.body.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`)?.focus({ preventScroll: true });
  }

  private noteView(note: NoteWords): HTMLElement {
    const editor = this.editors.get(note.noteId)?.root;
    const link = (label: string, action: Action) =>
      linkButton(label, action, { attributes: { 'data-key': `${label}:${note.noteId}` } });
    const links = ['·', link('edit', () => this.edit(note)), '·', link('delete', () => this.remove(note))];
    const tone = note.isForeign ? 'busy' : 'accent';
    return el(
      'article',
      { class: 'note' },
      el('span', { class: 'k-avatar', 'data-tone': tone, 'aria-hidden': 'true' }, note.initials),
      el(
        'div',
        { class: 'note-words' },
        row({ align: 'baseline', wrap: true, class: 'note-head' }, strong(note.who), muted(note.origin)),
        editor ?? el('p', { class: 'note-body' }, note.body),
        el(
          'div',
          { class: 'note-meta' },
          toned(note.state.tone, note.state.text),
          note.edited && el('span', {}, note.edited),
          note.own && !editor && links,
        ),
      ),
    );
  }

  private async add(body: string): Promise<void> {
    const { box } = this.composer;
    // What is typed while the note is on its way would be cleared with it.
    box.readOnly = true;
    try {
      await bridge.notesAdd(this.context.managedId, this.context.transferId, body);
      box.value = '';
    } finally {
      box.readOnly = false;
    }
    await this.load();
  }

  private edit({ noteId, body }: NoteWords): void {
    const editor = noteWriter({
      label: 'Edit note',
      rows: 3,
      value: body,
      saveLabel: 'Save',
      onCancel: () => this.stopEditing(noteId),
      onSave: async (changed) => {
        await bridge.notesEdit(this.context.managedId, noteId, changed);
        await this.load();
        this.stopEditing(noteId);
      },
    });
    this.editors.set(noteId, editor);
    this.repaint();
    editor.box.focus();
  }

  private stopEditing(noteId: string): void {
    const hadFocus = this.editors.get(noteId)?.root.contains(document.activeElement);
    this.editors.delete(noteId);
    this.repaint();
    if (hadFocus) this.focusLink(`edit:${noteId}`);
  }

  private repaint(): void {
    if (this.shown) this.paint(this.shown);
  }

  private async remove({ noteId }: NoteWords): Promise<void> {
    const message = `Remove this note? The removal is recorded on ${SERVICE_NAME} too.`;
    if (!(await confirmSheet({ title: 'Remove note', message, confirmLabel: 'Remove', danger: true }))) return;
    await bridge.notesDelete(this.context.managedId, noteId);
    await this.load();
  }
}

function eventView({ line, time, unread }: EventWords): HTMLElement {
  return el(
    'li',
    { 'data-unread': flag(unread) },
    plainDot(unread ? 'accent' : 'neutral'),
    truncated(line),
    el('span', { class: 'notes-time' }, time),
  );
}
