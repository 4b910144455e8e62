/** The Invoices module: reads a company's invoices, shows the screen of the current view, and carries out its acts. */
import './invoices.css';
import { getStatus, isOwnPage } from '#pages/account/identity';
import { fill } from '#pages/kit/el';
import { onReturn } from '#pages/kit/lifetime';
import { drawScreen } from '#pages/kit/screens/hosts';
import { emptyState, loadingState } from '#pages/kit/states';
import { readStoredJson, writeStored } from '#pages/kit/storage';
import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { SERVICE_NAME } from '#shared/addresses';
import { getOrCreate } from '#shared/collections';
import type { InvoiceForm } from '#shared/invoicing/records';
import { performer } from './acts';
import { reader } from './reading';
import { type InvoicesState, listView, screenOf, startOf, type Unfinished, type View, type ViewOf } from './state';
import { takeInput } from './typing';

export interface InvoicesOptions {
  mcId: number;
  params: RouteParams;
  /** Opens another module of the same company. */
  open(module: string, params: Record<string, string>): void;
  readOnly?: boolean;
  /** Where an earlier drawing of the module stood. */
  state?: InvoicesState;
  /** Keeps what is being written, which may have changed. */
  keep?(): void;
}

/** What the acts and the reads of the module share. */
export interface Frame extends Pick<InvoicesOptions, 'mcId' | 'open' | 'keep'> {
  state: InvoicesState;
  /** Fires when the person leaves the module. */
  signal: AbortSignal;
  paint(): void;
  load(force?: boolean): Promise<void>;
  /** Back then leads to where the person was, unless the move takes its place. */
  go(view: View, options?: { stacked?: boolean }): Promise<void>;
  goBack(): Promise<void>;
}

/** Drawing the module anew, as the head's Refresh does, must not lose the person's place. */
let last: { route: string; state: InvoicesState } | null = null;
/** What each person is writing for each company. It is kept until it is created or given up, also when the app is quit. */
const unfinished = new Map<string, Unfinished>();

export function mountInvoices(surface: Surface, { mcId, params, origin }: MountContext): Promise<void> {
  const route = JSON.stringify([mcId, params]);
  const isSamePlace = origin === 'event' && last?.route === route;
  const key = `tc.invoices.v1 ${getStatus()?.person?.uid} ${mcId}`;
  // Only this file writes them.
  const written = getOrCreate(
    unfinished,
    key,
    () => new Map(readStoredJson(key) as [InvoiceForm, ViewOf<'new'>][] | null),
  );
  const keep = () => {
    // Whoever has signed out may have had it removed.
    if (isOwnPage()) writeStored(key, JSON.stringify([...written]));
  };
  const state = (isSamePlace && last?.state) || startOf(params, written);
  last = { route, state };
  const open: InvoicesOptions['open'] = (module, opened) => navigate({ mcId, module, params: opened });
  return renderInvoices(surface, { mcId, params, open, state, keep });
}

export async function renderInvoices(surface: Surface, options: InvoicesOptions): Promise<void> {
  const { root, signal } = surface;
  const { mcId, params, open, readOnly = false, state = startOf(params), keep } = options;
  surface.setTitle('Invoices');
  root.classList.add('invoices');
  root.toggleAttribute('data-let-go', keep !== undefined);

  let drawn: View | null = null;

  function paint(): void {
    if (signal.aborted) return;
    keep?.();
    const screen = screenOf(state, readOnly);
    if (!screen) {
      if (!drawn) fill(root, reads.isReading() ? loadingState(`Reading from ${SERVICE_NAME}…`) : nothingShown());
      return;
    }
    const isNew = drawn !== state.view;
    drawn = state.view;
    drawScreen(surface, screen, { input, act });
    if (isNew) root.scrollTop = 0;
  }

  function nothingShown(): HTMLElement {
    return emptyState({ title: 'Invoices', text: reads.refusal() ?? 'Nothing to show yet.' });
  }

  function input(name: string, value: string | boolean, final: boolean): void {
    const isDrawnAnew = takeInput(state.view, name, value, final);
    keep?.();
    if (isDrawnAnew) paint();
  }

  const frame: Frame = {
    ...{ mcId, open, keep, state, signal, paint },
    load: (force = false) => reads.load(force),
    go(view, { stacked = true } = {}) {
      if (stacked) state.back.push(state.view);
      state.view = view;
      return reads.load(false);
    },
    goBack() {
      state.view = state.back.pop() ?? listView();
      return reads.load(false);
    },
  };
  const reads = reader(frame);
  const { act, isActing } = performer(frame, root, reads.settled);

  let isFollowing = false;
  /** A read that is under way may have begun before the person changed something at the service. */
  const follow = async () => {
    if (isFollowing) return;
    isFollowing = true;
    await reads.settled();
    isFollowing = false;
    const isFollowed = state.view.v === 'list' || state.view.v === 'detail';
    if (isFollowed && !isActing() && !signal.aborted) await reads.load(false);
  };
  onReturn(signal, follow);
  await reads.load(false);
}
