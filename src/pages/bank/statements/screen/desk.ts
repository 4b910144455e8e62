import { openCompanyCard } from '#pages/company/card/open';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { fill } from '#pages/kit/el';
import { until } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import type { Surface } from '#pages/kit/surfaces';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { storedHolder } from '#pages/navigation/stored';
import { localDay } from '#shared/days';
import type { Desk, StatementFacts } from '../records';
import { startFlow } from '../steps';
import { hasName } from '../steps/draft';
import { homeScreen } from './home';
import { headChips } from './model';

export function renderStatementsFlow(surface: Surface, facts: StatementFacts): Promise<void> {
  const { companyId, banks } = facts;
  let shownSubtitle: string | null = null;
  /** Counts the screens that were asked for, so that none comes over a later one. */
  let asked = 0;
  const desk: Desk = {
    facts,
    surface,
    issued: [],
    freshHash: null,
    bankId: banks[0]?.mc.id ?? companyId,
    redraw: null,

    show(subtitle, content, onEscape = () => {}) {
      asked++;
      desk.redraw = null;
      // An issue run goes on after the person has left, and the header then belongs to another module.
      if (surface.signal.aborted) return;
      surface.setTitle('Statements', null, subtitle);
      surface.setHeader?.({ chips: headChips(banks, localDay()).map(({ text, tone }) => chip(text, tone)) });
      surface.onEscape(onEscape);
      fill(surface.footer);
      const hadFocus = surface.root.contains(document.activeElement);
      repaint(surface.root, content);
      // What was answered on the way is lost where the module is drawn anew.
      surface.root.toggleAttribute('data-unsaved', subtitle !== null);
      if (hadFocus && !surface.root.contains(document.activeElement)) focusHeading(surface.root);
      if (subtitle !== shownSubtitle) surface.root.scrollTop = 0;
      shownSubtitle = subtitle;
    },
    async loadIssued() {
      desk.issued = await bridge.statementsIssued(companyId).catch(() => null);
    },
    async home() {
      desk.redraw = null;
      const own = ++asked;
      await desk.loadIssued();
      if (own === asked) desk.show(null, homeScreen(desk));
    },
    start: (kind, period) => startFlow(desk, kind, period),
    openTab: (tab, params) =>
      tab === 'company' ? openCompanyCard(companyId) : void openInShell(tab, companyId, params),
  };
  // The card opens from here, and what it says of the holder is signed.
  const readHolder = async () => {
    facts.holder = await storedHolder(companyId);
    desk.redraw?.();
  };
  until(surface.signal, bridge.onCompanyCardChanged(readHolder));
  // On a new computer the card has not been read yet. Asking for it reads it.
  if (!hasName(facts.holder)) void orNull(bridge.companyCardGet(companyId));
  return desk.home();
}

/** The control that was pressed has gone, so the keyboard goes on from the question that took its place. */
function focusHeading(root: HTMLElement): void {
  const heading = root.querySelector<HTMLElement>('.st-open h3') ?? root.querySelector<HTMLElement>('h2, h3');
  if (!heading) return;
  heading.tabIndex = -1;
  heading.classList.add('st-landing');
  heading.focus({ preventScroll: true });
}
