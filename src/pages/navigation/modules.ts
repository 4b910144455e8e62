/** The registry through which the page knows every screen that can fill the main panel. */
import { el } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';
import type { Surface } from '#pages/kit/surfaces';
import type { CompanyKind } from '#shared/company-kind';
import type { Origin, RouteParams } from './routes';

export interface MountContext {
  /** The company's managed client; -1 when no company is open. */
  mcId: number;
  label: string;
  entityType: CompanyKind | null;
  params: RouteParams;
  origin: Origin;
  /** Fires when the route changes or the screen is taken down. */
  signal: AbortSignal;
}

export type Dispose = () => void;

export type Mount = (
  surface: Surface,
  context: MountContext,
) => Dispose | Promise<Dispose | undefined> | Promise<void> | void;

export interface ModuleDefinition {
  /** The route's name for the module. */
  id: string;
  title: string;
  group: 'Money' | 'People' | 'Records' | 'Operations';
  beta?: boolean;
  icon?: Icon;
  /** Marks the tab as "New" in the sidebar. */
  isNew?: boolean;
  /** Draws the screen; see `onFirstUse`. */
  mount: Mount;
}

const modules = new Map<string, ModuleDefinition>();
const kindModules = new Map<`${CompanyKind}:${string}`, ModuleDefinition>();

export function registerModule(definition: ModuleDefinition): void {
  modules.set(definition.id, definition);
}

/** A variant that companies of one kind get in place of the plain module. */
export function registerKindModule(kind: CompanyKind, definition: ModuleDefinition): void {
  kindModules.set(`${kind}:${definition.id}`, definition);
}

export function getModule(id: string): ModuleDefinition | undefined {
  return modules.get(id);
}

export function getKindModule(kind: CompanyKind, id: string): ModuleDefinition | undefined {
  return kindModules.get(`${kind}:${id}`);
}

/** What loads the code of each screen that has not been opened yet. */
const unloaded = new Map<Mount, () => Promise<Mount>>();

/** A mount whose code loads when it is first opened. It does not run if the person has moved on by then. */
export function onFirstUse(load: () => Promise<Mount>): Mount {
  const mountLoaded: Mount = async (surface, context) => {
    unloaded.delete(mountLoaded);
    const mount = await load();
    const answer = context.signal.aborted ? undefined : await mount(surface, context);
    return typeof answer === 'function' ? answer : undefined;
  };
  unloaded.set(mountLoaded, load);
  return mountLoaded;
}

/** Loads the code of screens that may be opened next, one at a time, whenever the window has nothing else to do. */
export async function loadWhenIdle(screens: readonly ModuleDefinition[]): Promise<void> {
  for (const { mount } of screens) {
    const load = unloaded.get(mount);
    if (!load) continue;
    unloaded.delete(mount);
    await new Promise((resolve) => requestIdleCallback(resolve));
    // Whoever opens the screen is told why it cannot be loaded.
    await load().catch(() => null);
  }
}

export function emptyLine(sentence: string): HTMLElement {
  return el('div', { class: 'tc-empty' }, sentence);
}
