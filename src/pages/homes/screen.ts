/** "All companies": the welcome stage, the home of the person's role, or the overview. */
import '#pages/navigation/workspace.css';
import { getStatus } from '#pages/account/identity';
import { renderWelcomeStage } from '#pages/account/welcome';
import { openAddManagedClient } from '#pages/bank/connections';
import { followOverview, renderOverview } from '#pages/bank/overview';
import { allAccess, effectiveAbilities, lazyCompanies } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { page, row, stack } from '#pages/kit/layout';
import { readStored, writeStored } from '#pages/kit/storage';
import type { Surface, WindowSurface } from '#pages/kit/surfaces';
import { eyebrow, muted } from '#pages/kit/text';
import { pageEdition } from '#pages/navigation/edition';
import { region } from '#pages/navigation/frame';
import { emptyLine, type MountContext } from '#pages/navigation/modules';
import { childSurface, clearSlots } from '#pages/navigation/surfaces';
import { oneOf } from '#shared/values';
import { companiesFor, homeFor, isOnlyCrew } from './choice';
import { getHome, HOME_KINDS, type HomeDrawing, type HomeKind } from './registry';

type View = 'overview' | 'role';

const VIEW_KEY = 'tc.home.view.v1';
const KIND_KEY = 'tc.home.kind.v1';

/**
 * Anything stored other than "overview", nothing at all included, counts as the role home, so that
 * is the default for a first visit.
 */
function readView(): View {
  return readStored(VIEW_KEY) === 'overview' ? 'overview' : 'role';
}

function writeView(view: View): void {
  writeStored(VIEW_KEY, view);
}

/**
 * A stored kind that is in HOME_KINDS overrides the one worked out from the person's access, and
 * also switches off the crew exception in mountHome.
 */
function previewKind(): HomeKind | null {
  return oneOf(readStored(KIND_KEY), HOME_KINDS);
}

/**
 * Decides once per mount which home fits, then lets the two views replace each other in the same
 * root. The chosen view is stored, so the next mount opens with it as long as a role home can be
 * drawn.
 */
export async function mountHome(surface: Surface, { signal }: MountContext): Promise<void> {
  const app = pageEdition();
  // The edition is tested first, so the other editions skip the call. A call that fails counts as
  // an empty list and leads to the welcome stage.
  if (app === 'quendrill' && (await bridge.listManagedClients().catch(() => [])).length === 0) {
    // The page may have been left while the list was loading; drawing now would write into a
    // surface that has moved on.
    if (signal.aborted) return;
    setHomeTitle(surface);
    surface.root.classList.add('tc-welcome-page');
    return renderWelcomeStage(surface.root, { onPrimary: openAddManagedClient });
  }
  const preview = previewKind();
  const kind = preview ?? homeFor(allAccess(), isPassingThrough());
  // People who are crew and nothing else get the overview where their access would lead to the
  // fleet home. A previewed kind or an administrator is exempt.
  const isForCrew = !preview && kind === 'fleet' && !isPassingThrough() && isOnlyCrew(allAccess());
  // A bridge without roleHomeFacts cannot feed a role home. `drawing` is then undefined, which
  // makes the overview the one view and removes its link back.
  const drawing = 'roleHomeFacts' in bridge && !isForCrew ? getHome(kind) : undefined;
  let child: WindowSurface | undefined;

  /** Ends the view before, so that it stops listening and drawing. */
  function nextView(): Surface {
    // The old child has to go before the new one is made, because both are built on the same root
    // and the old one could still draw into it.
    child?.dispose();
    clearSlots(surface);
    setHomeTitle(surface);
    child = childSurface(surface, surface.root);
    return child;
  }

  function showOverview(): void {
    // With no role home the overview is not the person's choice, and must not outlast a home that comes later.
    if (drawing) writeView('overview');
    overview(nextView(), drawing && showRoleHome);
  }

  async function showRoleHome(): Promise<void> {
    writeView('role');
    // This also runs from the link in the overview, possibly long after mounting, so the signal is
    // tested again here.
    if (drawing && !signal.aborted) await drawRoleHome(nextView(), kind, drawing, showOverview);
  }

  if (signal.aborted) return;
  if (!drawing || readView() === 'overview') showOverview();
  else await showRoleHome();
}

/** Whether one of the maker's administrators is signed in, who may open every company. */
function isPassingThrough(): boolean {
  // The strict comparison turns a missing status into false.
  return getStatus()?.godmode === true;
}

/** The companies of a home; none means every company of this Mac. */
function coveredBy(kind: HomeKind): number[] {
  // Here the empty list is a value with a meaning, "no limit", and not "no companies".
  if (pageEdition() !== 'thistlecomb' || (kind === 'fleet' && isPassingThrough())) return [];
  return companiesFor(kind, allAccess());
}

function setHomeTitle(surface: Surface): void {
  const subtitle = pageEdition() === 'lanternwick' ? 'Every company you can see' : 'Every company on this Mac';
  surface.setTitle('All companies', null, subtitle);
}

async function drawRoleHome(
  view: Surface,
  kind: HomeKind,
  drawing: HomeDrawing,
  showOverview: () => void,
): Promise<void> {
  const { signal } = view;
  // The class goes on the panel around the view, which outlives it, so it has to be taken off by
  // hand.
  const { classList } = region('tc-panel');
  classList.add('tc-role-home');
  // Registered before the drawing is awaited, so that closing the view halfway through still
  // removes the class.
  view.onClose(() => classList.remove('tc-role-home'));
  try {
    const dispose = await drawing(view, { app: pageEdition(), kind, mcIds: coveredBy(kind), signal, showOverview });
    // A drawing may return a function that ends what it started; it then runs when the view
    // closes.
    if (typeof dispose === 'function') view.onClose(dispose);
  } catch (error) {
    // After an abort the error is dropped, since its text could land on top of the view that came
    // next.
    if (!signal.aborted) fill(view.root, emptyLine(`This home could not be drawn: ${ipcErrorText(error)}`));
  }
}

function overview(view: Surface, back?: () => unknown): void {
  const host = el('div');
  fill(view.root, page({}, back && row({}, linkButton('‹ Back to your home', back)), adminNotice(), host));
  // Not awaited: the frame with its back link and notice stands at once, and the overview fills
  // its host when it is ready. Following it ends with the view's signal.
  void renderOverview(host);
  followOverview(host, view.signal);
}

function adminNotice(): Child {
  const listed = getStatus()?.godmode ? lazyCompanies() : [];
  if (listed.length === 0) return null;
  const count = listed.length === 1 ? '1 more company is' : `${listed.length} more companies are`;
  // A single listed company with the "bank.hold" ability is enough for the full-access wording;
  // the view-only text needs all of them to lack it.
  const lede = listed.some((grant) => effectiveAbilities(grant).includes('bank.hold'))
    ? 'Open one from the sidebar under “Tolvik admin · all companies”. Nothing is copied to this Mac until you do. As Tolvik admin you have full access; everything you do is on that company’s access register.'
    : 'Open one from the sidebar under “Tolvik admin · view only”. Nothing is copied to this Mac until you do, and acting still follows your own role in that company.';
  return card(
    {},
    stack(
      { gap: 1 },
      eyebrow('Tolvik admin · god mode'),
      el('h3', {}, `${count} listed — each downloads when you open it`),
      muted(lede),
    ),
  );
}
