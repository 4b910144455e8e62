/** The homes that stand in place of the overview for a person's role. */
import type { Surface } from '#pages/kit/surfaces';
import type { Mount } from '#pages/navigation/modules';
import type { AppFlavor } from '#shared/edition';

export const HOME_KINDS = ['owner', 'fleet', 'today', 'close'] as const;

export type HomeKind = (typeof HOME_KINDS)[number];

export interface HomeContext {
  app: AppFlavor;
  kind: HomeKind;
  /** The companies that the home covers; none means all. */
  mcIds: number[];
  signal: AbortSignal;
  showOverview(): void;
}

export type HomeDrawing = (surface: Surface, context: HomeContext) => ReturnType<Mount>;

const homes = new Map<HomeKind, HomeDrawing>();

/** @public For the role homes. */
export function registerHome(kind: HomeKind, drawing: HomeDrawing): void {
  homes.set(kind, drawing);
}

export function getHome(kind: HomeKind): HomeDrawing | undefined {
  return homes.get(kind);
}
