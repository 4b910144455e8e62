/** The approvals inbox: what waits for the person in all their companies, what waits for others, and what they decided today. */
import './approvals.css';
import { RotateCw } from 'lucide';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { coalesced, until } from '#pages/kit/lifetime';
import { repaint, steady } from '#pages/kit/redraw/repaint';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { NO_INTERNET } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { act, type Deciding, visit } from './acts';
import { chipEl } from './cards';
import { mainColumn, sideColumn } from './columns';
import { doneMoveCard, type InboxCard } from './model/cards';
import { type InboxFilter, type InboxModel, inboxModel } from './model/model';
import { moveDetail } from './move-detail';

/**
 * Derived from the bridge call, so a change in what it resolves to shows up here as a type error.
 */
type Answer = Awaited<ReturnType<typeof bridge.inbox>>;

/**
 * The mutable state of one mounted page. Reads, the filter and the toggles write to it and then
 * call paint, which draws everything from it again.
 */
interface Inbox {
  surface: Surface;
  signal: AbortSignal;
  answer: Answer | null;
  filter: InboxFilter;
  /** The open move: its id, with "done:" before that of a decided one. */
  selected: string | null;
  /** The panel of the open move, which reads for itself. */
  detail: (ReturnType<typeof moveDetail> & { of: string }) | null;
  /**
   * One object shared with every act: its busy flag holds back reads while a decision runs, and
   * its after is the forced refresh.
   */
  deciding: Deciding;
  /**
   * These elements are made once and placed at mount. Later paints change what is in them, so
   * replacing one here would draw into an element that is not on the screen.
   */
  slots: Record<'main' | 'side' | 'detail' | 'fresh', HTMLElement>;
}

const NOTHING_HERE =
  'Nothing here needs you. Approvals show the orders, bills and moves of the companies where budget v2 is on and you decide or ask.';

/**
 * Puts the frame with its loading state on screen and subscribes to changes before it waits for
 * the first read.
 */
export async function mountApprovals(surface: Surface, { signal }: MountContext): Promise<void> {
  let isForced = false;
  // Uses reload, which is declared further down, so it must not be called before that constant is
  // set. Here it runs only from buttons and after decisions.
  const refresh = () => {
    isForced = true;
    return reload();
  };
  const inbox: Inbox = {
    surface,
    signal,
    answer: null,
    filter: 'all',
    selected: null,
    detail: null,
    deciding: { busy: false, after: refresh },
    slots: {
      main: el('div', { class: 'ib' }, loadingState('Reading your approvals…')),
      side: el('div', { class: 'ib' }),
      detail: el('div', { class: 'ib' }),
      fresh: el('span', { class: 'k-muted' }),
    },
  };
  const { main, side, detail, fresh } = inbox.slots;

  /** A failed read leaves the last answer on screen. */
  const reload = coalesced(async () => {
    // The flag is taken and cleared before the wait. A refresh pressed while this read runs sets
    // it again, and the end of this read does not wipe that out.
    const force = isForced;
    isForced = false;
    inbox.answer = await bridge.inbox(force).catch(() => inbox.answer);
    // The page may have been left while the read was under way; then nothing is drawn.
    if (signal.aborted) return;
    paint(inbox);
    // Comes after paint, which may have replaced or closed the panel, so the current one is
    // reloaded. It is not awaited: the inbox does not wait for the panel's own read.
    void inbox.detail?.reload();
  });

  const again = { icon: RotateCw, title: 'Read the approvals again', onClick: refresh };
  surface.setTitle('Approvals');
  fill(surface.actions, fresh, button('Refresh', again));
  fill(surface.root, el('div', { class: 'ib-screen' }, main, el('div', { class: 'ib ib-side' }, detail, side)));
  until(
    signal,
    bridge.onSeatsChanged(() => {
      // No read starts in the middle of a decision, as it would redraw the cards being acted on.
      // Unlike the Refresh button, this read is not forced.
      if (!inbox.deciding.busy) void reload();
    }),
  );
  await reload();
}

/**
 * The panel must be forgotten together with its slot. If detail stayed set, paintDetail would
 * later find the same card, return early and leave the slot empty. The selected id is kept, so the
 * panel comes back with the next good answer if its move is still there.
 */
function paintAlone(inbox: Inbox, state: HTMLElement): void {
  const { main, side, detail } = inbox.slots;
  inbox.detail = null;
  repaint(main, state);
  for (const slot of [side, detail]) fill(slot);
}

function paintNothing(inbox: Inbox): void {
  inbox.surface.setHeader?.({ chips: [chipEl({ text: 'Nothing waiting', tone: 'ok' })] });
  inbox.slots.fresh.textContent = '';
  paintAlone(inbox, emptyState({ text: NOTHING_HERE }));
}

/** What cannot be read never looks like nothing to decide. */
function paintUnread(inbox: Inbox, { companies, offline }: Answer): void {
  inbox.surface.setHeader?.({ label: 'All companies', chips: [] });
  // The first company with an error gives the reason. Being offline outranks it below, and the
  // retry is the same forced refresh as the button.
  const why = companies.find(({ error }) => error)?.error ?? 'Try again in a moment.';
  const title = 'Your approvals could not be read';
  paintAlone(inbox, failedState(offline ? NO_INTERNET : why, { title, onRetry: inbox.deciding.after }));
}

/**
 * A company can have an error and still be ok: its earlier answer is then on screen, and the note
 * says so. Without an error there is no note.
 */
function unreadNote({ name, error, ok }: Answer['companies'][number]): Content {
  const text = joinPresent([error, ok && 'what it last answered is shown']);
  return error ? banner({ tone: 'warn', title: `${name} could not be read`, text }) : null;
}

/**
 * Searches the whole model and not the filtered lists, so an open move stays open when the filter
 * hides its card. Null when nothing is selected or the move has left the inbox, which closes the
 * panel.
 */
function openCard({ selected }: Inbox, { decide, waiting, done }: InboxModel): InboxCard | null {
  const decided = done?.rows.find(({ id, kind }) => kind === 'move' && selected === `done:${id}`);
  if (decided) return doneMoveCard(decided);
  return [...decide.cards, ...waiting.cards].find(({ id, kind }) => kind === 'move' && id === selected) ?? null;
}

/** The panel stays while its move does, so that a read of the inbox does not empty it. */
function paintDetail(inbox: Inbox, model: InboxModel): void {
  const card = openCard(inbox, model);
  // The whole card as text is its identity. A new amount or caution builds a new panel, while a
  // read that brings the same card keeps the old one and whatever was typed or loaded in it. With
  // no card on either side both are null, and nothing happens.
  const of = card && JSON.stringify(card);
  if (of === (inbox.detail?.of ?? null)) return;
  const params = { fy: card?.fiscal_year ? String(card.fiscal_year) : '', view: 'versions' };
  inbox.detail =
    card && of !== null
      ? {
          of,
          ...moveDetail(card, {
            signal: inbox.signal,
            act: (action) => act(card, action, inbox.deciding),
            versions: () => navigate({ mcId: card.mcId, module: 'budget', params }),
          }),
        }
      : null;
  fill(inbox.slots.detail, inbox.detail?.element);
}

/**
 * Offline, a last reading time is kept behind the word; without one it reads "Offline · not read
 * yet".
 */
function freshness({ offline }: Answer, upToDate: string | null): string {
  return offline ? `Offline · ${upToDate ?? 'not read yet'}` : (upToDate ?? '');
}

/**
 * Draws from state alone and reads nothing, so the filter and the toggles can call it freely. The
 * checks go from least to most: no answer, no companies, no company that could be read, and then
 * the full inbox.
 */
function paint(inbox: Inbox): void {
  const { answer, surface, slots, deciding } = inbox;
  if (!answer) return;
  if (answer.companies.length === 0) {
    paintNothing(inbox);
    return;
  }
  // The time is that of the answer and not of the clock, so switching the filter hours later does
  // not shift what counts as today.
  const model = inboxModel(answer.companies, answer.done, answer.at);
  slots.fresh.textContent = freshness(answer, model.upToDate);
  if (!answer.companies.some(({ ok }) => ok)) {
    paintUnread(inbox, answer);
    return;
  }
  const chips = [chipEl(model.chip), chipEl({ text: model.dateChip, tone: 'line' })];
  surface.setHeader?.({ label: 'All companies', chips });
  const columns: Content[] = mainColumn(model, {
    filter: inbox.filter,
    // Changes the state and paints; the answer already held is enough, so no read is needed.
    show(filter) {
      inbox.filter = filter;
      paint(inbox);
    },
    act: (card) => (action) => act(card, action, deciding),
    visit,
    openable: (id) => ({
      isOpen: inbox.selected === id,
      // Pressing the open move again closes it, and pressing another replaces it, as only one id
      // is held. It reads inbox and id from the closure, because doneRow passes it on without its
      // object.
      toggle() {
        inbox.selected = inbox.selected === id ? null : id;
        paint(inbox);
      },
    }),
  });
  // Offline, the notes for each company are left out, since the freshness line already says why
  // nothing is new.
  repaint(slots.main, ...(answer.offline ? [] : answer.companies.map(unreadNote)), ...columns);
  steady(slots.main, [...model.banners.map(({ title }) => title), ...model.decide.cards.map(({ id }) => id)]);
  repaint(slots.side, ...sideColumn(model));
  paintDetail(inbox, model);
}
