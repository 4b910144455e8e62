/** Draws the view that was chosen last. */
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { scrollPlace } from '#pages/kit/redraw/places';
import { redraw } from '#pages/kit/redraw/redraw';
import { sparingTypedText } from '#pages/kit/redraw/unasked';
import { emptyState } from '#pages/kit/states';
import { tabs } from '#pages/kit/tabs';
import { isViewOnly, type ProvContext, type ProvHead, type ProvView } from './context';
import { footer } from './footer';
import { header, setHead } from './header';
import { VIEWS } from './views';
import { provTabs } from './words';

type Tab = ReturnType<typeof provTabs>[number][0];

/** The tab that is marked while a view without one of its own is shown. */
const TAB_OF: Partial<Record<ProvView, Tab>> = { order: 'orders', new: 'orders', charter: 'trips' };

export function tabsOf({ flavor }: Pick<ProvContext, 'flavor'>) {
  return provTabs(flavor).filter(([view]) => view in VIEWS);
}

/** The trip that is open, unless it is over: nobody means to add a guest's allergies to the sheets of a past charter. */
function tripAhead({ home, openPeriod }: ProvContext): string | null {
  return home?.trips.find(({ qzid }) => qzid === openPeriod)?.qzid ?? null;
}

function tabBar(ctx: ProvContext): HTMLElement {
  const { view } = ctx;
  const choices = tabsOf(ctx).map(([value, label]) => ({ value, label }));
  const marked = TAB_OF[view] ?? view;
  const value = choices.find((choice) => choice.value === marked)?.value ?? 'home';
  // The tabs call only for a new choice, and the marked one also leads back from an order to the list.
  const choose = (next: ProvView) => ctx.go(next, { count: null, period: tripAhead(ctx) });
  const bar = tabs(choices, { label: 'Provisioning', value, onChange: choose, replaces: ctx.page });
  if (view !== marked) bar.querySelector('[aria-selected="true"]')?.addEventListener('click', () => ctx.go(value));
  return bar;
}

function offlineBanner(): HTMLElement {
  const text =
    'For 3 days, submitting, receiving, counts and approvals still work — an approval sends when online with the time you approved. Drafts can always be saved; sending and the APA close wait for a connection.';
  return banner({ tone: 'warn', title: 'Offline.', text });
}

async function contentOf(ctx: ProvContext): Promise<Content> {
  try {
    const view = VIEWS[ctx.view];
    return view ? await view.draw(ctx) : emptyState({ text: 'This part is not in this build yet.' });
  } catch (error) {
    const text = `This part could not be drawn: ${ipcErrorText(error)}`;
    return banner({ tone: 'bad', text, actions: button('Try again', { onClick: ctx.reload }) });
  }
}

/**
 * Each paint reads what its view needs, so a later one may overtake it: the page then keeps to the later one. What nobody
 * waits for spares what the person is typing.
 */
export function painter(ctx: ProvContext) {
  let newest = 0;
  let drawnView: ProvView | null = null;
  let head: ProvHead | null = null;
  /** That of the newest paint. A view that was overtaken may still set its own. */
  let rightHead: ProvHead | null = null;
  let landing: () => void = () => {};
  const offline = offlineBanner();

  function applyHead(next: ProvHead): void {
    head = next;
    setHead(ctx.s, ctx.label, next);
  }

  function tellOffline(): void {
    offline.hidden = navigator.onLine || isViewOnly(ctx);
  }

  function land(content: Content): void {
    ctx.page.ariaBusy = null;
    const returnToPlace = scrollPlace(ctx.s.root);
    tellOffline();
    redraw(ctx.page, () => [tabBar(ctx), offline, content].flat());
    // A view may have kept its host since it was left.
    for (const part of ctx.page.children) part.removeAttribute('inert');
    returnToPlace();
  }

  async function draw(show: (land: () => void) => void): Promise<void> {
    newest += 1;
    const turn = newest;
    const isWanted = () => turn === newest && !ctx.s.signal.aborted;
    if (!VIEWS[ctx.view]?.ownHead || ctx.view !== drawnView) header(ctx);
    drawnView = ctx.view;
    rightHead = head;
    footer(ctx);
    const content = await contentOf(ctx);
    if (isWanted()) {
      rightHead = head;
      show(() => isWanted() && land(content));
    } else if (rightHead && head !== rightHead) {
      applyHead(rightHead);
    }
  }

  const landSparingly = sparingTypedText(ctx.page, () => landing());

  function paint(): void {
    ctx.page.ariaBusy = 'true';
    void draw((land) => land());
  }

  /** What is typed into the view that the person has just left would be lost. The tabs above it still lead on. */
  function leave(): void {
    const [_tabs, _offline, ...left] = ctx.page.children;
    for (const part of left) part.toggleAttribute('inert', true);
  }

  /** Shows what was read. An order that is being built stays as it stands, even if the person began it during the read. */
  function paintRead(): void {
    if (ctx.view === 'new' && ctx.page.querySelector('[data-unsaved]')) {
      ctx.page.ariaBusy = null;
      tellOffline();
      footer(ctx);
    } else if (ctx.page.ariaBusy) {
      paint();
    } else {
      void draw((land) => {
        landing = land;
        landSparingly();
      });
    }
  }

  return { applyHead, leave, paint, paintRead };
}
