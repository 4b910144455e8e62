/** What surrounds a widget: its heading and link and, while the layout is edited, the strip that moves and sizes it. */
import { ChevronLeft, ChevronRight, GripVertical, X } from 'lucide';
import { moduleFor } from '#pages/companies/tabs';
import { iconButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, classes, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { segmented } from '#pages/kit/tabs';
import { muted, truncated } from '#pages/kit/text';
import { uiLog } from '#pages/kit/ui-log';
import { historyStart } from '#shared/chart-series/facts';
import { errorText } from '#shared/errors';
import { iconOf } from './catalogue';
import type { LayoutEditor } from './editor';
import type { Placed } from './layout';
import { type DashboardView, type HomeWidget, SIZE_NAME, type WidgetSize } from './view';
import { line, linkButton, ph } from './widgets/pieces';

const SIZES = ['s', 'm', 'l'] as const;

/** Whether what the widget tells of has yet to arrive on this Mac. */
export function isUnknown({ isArriving, charts }: DashboardView['d'], widget: HomeWidget): boolean {
  const hasLedger = charts !== null && historyStart(charts) !== null;
  // `needsAll` holds a widget back for as long as the company is arriving. `needsLedger` holds it
  // back only until the charts have a first day, so a ledger widget can draw while the rest is
  // still on its way.
  return isArriving === true && (widget.needsAll === true || (widget.needsLedger === true && !hasLedger));
}

export function widgetFrame(view: DashboardView, widget: HomeWidget, size: WidgetSize): HTMLElement {
  const heading = widget.heading?.(view) ?? widget.title;
  const isYetToCome = isUnknown(view.d, widget);
  // The aside is asked for only once the widget's data is known. Where it answers nothing, or an
  // empty text, the link to the module takes its place in the header.
  const aside = !isYetToCome && widget.aside?.(view);
  return el(
    'section',
    { class: 'k-card db-widget', 'data-widget': widget.id, 'data-size': size, 'aria-label': heading },
    el(
      'header',
      { class: 'db-head' },
      !widget.eyebrow && icon(iconOf(widget)),
      el('h3', { class: classes('k-truncate', widget.eyebrow && 'k-eyebrow'), title: heading }, heading),
      aside ? muted(aside) : moduleLink(view, widget),
    ),
    el('div', { class: 'db-body' }, isYetToCome ? stillArriving() : bodyOf(view, widget, size)),
  );
}

function stillArriving(): Content {
  return [ph('Not known yet'), line('The company is still arriving on this Mac.')];
}

function moduleLink({ type, has, go }: DashboardView, { link }: HomeWidget): Content {
  // A link to a module that this company is not offered is left out, so `go` is never given one
  // that `has` refuses.
  if (!link || !has(link.module)) return null;
  const { module, label, params } = link;
  // `bank` is named here and not looked up; any other module without an entry for this type falls
  // back to the link's own label.
  const name = module === 'bank' ? 'Banking' : (moduleFor(module, type)?.title ?? label);
  return linkButton(label, () => go(module, undefined, params), `Open ${name}`);
}

/** A widget that fails takes none of the others with it. */
function bodyOf(view: DashboardView, { id, render }: HomeWidget, size: WidgetSize): Content {
  // The error is caught here, while the grid is still being built, so the heading and link stay
  // and only the body becomes a placeholder.
  try {
    return render(view, size);
  } catch (error) {
    uiLog('dashboard', `The widget "${id}" failed — ${errorText(error)}`, view.mcId);
    return ph('Could not read this widget');
  }
}

/** The widget under its strip. What it shows cannot be pressed meanwhile. */
export function editCell(view: DashboardView, widget: HomeWidget, placed: Placed, editor: LayoutEditor): HTMLElement {
  const frame = widgetFrame(view, widget, placed.size);
  // Only the frame is inert. The strip is its sibling in the cell, so its buttons and handle go on
  // working.
  frame.inert = true;
  return el(
    'div',
    { class: 'db-cell', 'data-widget': widget.id, 'data-size': placed.size },
    strip(widget, placed, editor),
    frame,
  );
}

function strip({ id, title, sizes }: HomeWidget, { size }: Placed, editor: LayoutEditor): HTMLElement {
  const place = editor.indexOf(id);
  // `target` counts places before the move, since `move` puts the widget before the one now at
  // that place. With a, b, c and b at 1, "later" passes 3: b is taken out, 3 becomes 2, and the
  // result is a, c, b. Passing 2 would leave b where it is. "Earlier" passes 0 and gives b, a, c.
  const step = (word: 'earlier' | 'later', drawing: typeof X, target: number, disabled: boolean) =>
    iconButton(drawing, `Move ${title} ${word}`, {
      size: 'small',
      title: `Move ${word}`,
      disabled,
      onClick: () => editor.move(id, target),
    });
  // All three sizes are listed for every widget, so the control keeps its shape; a size the widget
  // lacks is disabled and its hint says why.
  const choices = SIZES.map((value) => {
    const disabled = !sizes.includes(value);
    const name = SIZE_NAME[value];
    const hint = disabled ? `${title} has no ${name.toLowerCase()} size` : name;
    return { value, label: value.toUpperCase(), title: hint, disabled };
  });
  return el(
    'div',
    { class: 'db-strip' },
    el('span', { class: 'db-handle', draggable: 'true', title: `Drag ${title} to move it` }, icon(GripVertical)),
    truncated(title),
    editor.isNew(id) && chip('Just added', 'accent'),
    el(
      'span',
      { class: 'db-strip-tools' },
      step('earlier', ChevronLeft, place - 1, place === 0),
      step('later', ChevronRight, place + 2, place === editor.layout.length - 1),
      segmented(choices, { label: `${title} size`, value: size, onChange: (next) => editor.resize(id, next) }),
      iconButton(X, `Remove ${title}`, { size: 'small', onClick: () => editor.remove(id) }),
    ),
  );
}

const CONTROLS = 'button, input, select, a, [tabindex]';

/** Draws a grid again and gives the focus back to the same control of the same widget. */
export function keepingFocus(grid: HTMLElement, draw: () => void): void {
  const focused = document.activeElement;
  // The nearest `data-widget` is the whole cell during an edit and the frame otherwise. Focus
  // outside the grid, or on a tile without that attribute, gives no widget and is not restored.
  const widget = grid.contains(focused) && focused?.closest<HTMLElement>('[data-widget]');
  const controlsOf = (host: Element | null | false | undefined) =>
    host ? [...host.querySelectorAll<HTMLElement>(CONTROLS)] : [];
  // The place must be read before `draw`, which may replace the focused element. It is -1 when no
  // control of a widget has the focus.
  const place = controlsOf(widget).findIndex((control) => control.matches(':focus'));
  draw();
  if (place < 0 || !widget) return;
  // The widget is looked up anew by its id, as the old element may be gone. One that was removed
  // gives an empty list, and nothing is focused.
  const controls = controlsOf(grid.querySelector(`[data-widget="${widget.dataset.widget}"]`));
  // At an end of the grid the button that led there is off, and its neighbour leads back.
  const usable = [controls[place], controls[place + 1], controls[place - 1]].find(
    (control) => control && !control.matches(':disabled'),
  );
  // Without `preventScroll` the browser could scroll the page to the control after a redraw.
  usable?.focus({ preventScroll: true });
}
