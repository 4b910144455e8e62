/** The layout on screen and the edit of it. Nothing is stored before the edit is done. */

import type { JsonRecord } from '#shared/values';
import {
  cleanLayout,
  isShownTo,
  knownFor,
  offers,
  type Placed,
  usualFor,
  widgetOf,
  withAdded,
  withMoved,
} from './layout';
import type { HomeWidget, KindKey, WidgetSize } from './view';

export interface LayoutEditor {
  readonly layout: readonly Placed[];
  readonly isEditing: boolean;
  /** Whether the company has the widget, and the person sees what it draws. */
  offers(widget: HomeWidget): boolean;
  /** Whether the widget was added during this edit. */
  isNew(id: string): boolean;
  indexOf(id: string): number;
  start(): void;
  cancel(): void;
  reset(): void;
  /** Ends the edit and answers the record to store, with the one that the edit began with. */
  finish(): { body: { widgets: Placed[]; forType: KindKey; known: string[] }; opened: JsonRecord };
  add(id: string, place?: number): void;
  /** Moves a widget to before the one that is at `place` now. */
  move(id: string, place: number): void;
  resize(id: string, size: WidgetSize): void;
  remove(id: string): void;
  /** Takes what is stored, and what the person may do. An edit that is under way goes on. */
  receive(kind: KindKey, stored: JsonRecord | null, abilities: readonly string[] | null): void;
  /** Takes what was stored of an edit. */
  saved(stored: JsonRecord): void;
}

export function layoutEditor(paint: () => void): LayoutEditor {
  let kind: KindKey = 'none';
  let abilities: readonly string[] | null = null;
  let saved: readonly Placed[] | null = null;
  let record: JsonRecord | null = null;
  let opened: JsonRecord = {};
  let usual: readonly Placed[] = [];
  let layout: readonly Placed[] = [];
  let isEditing = false;
  const added = new Set<string>();

  function show(next: readonly Placed[]): void {
    layout = next;
    paint();
  }

  function end(): void {
    isEditing = false;
    added.clear();
  }

  function take(stored: JsonRecord | null): void {
    record = stored;
    saved = stored && cleanLayout(stored, kind, abilities);
    if (!isEditing) layout = saved ?? usual;
  }

  function recordOf(widgets: readonly Placed[]) {
    const known = knownFor(kind).filter((id) => isShownTo(abilities, { id }));
    return { widgets: widgets.map(({ id, size }) => ({ id, size })), forType: kind, known };
  }

  return {
    get layout() {
      return layout;
    },
    get isEditing() {
      return isEditing;
    },
    offers: (widget) => offers(widget, kind) && isShownTo(abilities, widget),
    isNew: (id) => added.has(id),
    indexOf: (id) => layout.findIndex((placed) => placed.id === id),
    start() {
      if (isEditing) return;
      isEditing = true;
      // Whoever has arranged nothing begins with the usual widgets.
      opened = record ?? recordOf(layout);
      paint();
    },
    cancel() {
      if (!isEditing) return;
      end();
      show(saved ?? usual);
    },
    reset: () => show(usual),
    finish() {
      end();
      paint();
      return { body: recordOf(layout), opened };
    },
    add(id, place = layout.length) {
      const widget = widgetOf(id);
      if (!widget || layout.some((placed) => placed.id === id)) return;
      added.add(id);
      show(withAdded(layout, { id, size: widget.size }, place));
    },
    move: (id, place) => show(withMoved(layout, id, place)),
    resize: (id, size) => show(layout.map((placed) => (placed.id === id ? { id, size } : placed))),
    remove(id) {
      added.delete(id);
      show(layout.filter((placed) => placed.id !== id));
    },
    receive(nextKind, stored, nextAbilities) {
      kind = nextKind;
      abilities = nextAbilities;
      usual = usualFor(kind, abilities);
      take(stored);
    },
    saved: take,
  };
}
