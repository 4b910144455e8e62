/** The homes that stand in place of the overview for a person's role, and what each is drawn from. */
import type { HomeKind } from '#core/homes/records';
import { fill } from '#pages/kit/el';
import { skeletonRows } from '#pages/kit/progress';
import type { Surface } from '#pages/kit/surfaces';
import type { Mount } from '#pages/navigation/modules';
import type { AppFlavor } from '#shared/edition';

export type { HomeKind };

export const HOME_KINDS = ['owner', 'fleet', 'today', 'close'] as const satisfies readonly HomeKind[];

export interface HomeContext {
  app: AppFlavor;
  kind: HomeKind;
  /** The companies that the home covers; none means all. */
  mcIds: number[];
  /** Fires when the person leaves the home. What arrives later draws nothing. */
  signal: AbortSignal;
  showOverview(): void;
}

export type HomeDrawing = (surface: Surface, context: HomeContext) => ReturnType<Mount>;

const homes = new Map<HomeKind, HomeDrawing>();

/** The home's code loads when it is first drawn. */
export function registerHome(kind: HomeKind, load: () => Promise<HomeDrawing>): void {
  homes.set(kind, async (surface, context) => {
    if (surface.root.childElementCount === 0) fill(surface.root, skeletonRows());
    const draw = await load();
    const answer = context.signal.aborted ? undefined : await draw(surface, context);
    return typeof answer === 'function' ? answer : undefined;
  });
}

export function getHome(kind: HomeKind): HomeDrawing | undefined {
  return homes.get(kind);
}
