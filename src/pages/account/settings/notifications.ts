/** The Notifications room. It only writes settings; the core's notifier reads them. */

import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { fill } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { toast, toastError } from '#pages/kit/toast';
import { range } from '#shared/collections';
import { pad2 } from '#shared/days';
import type { Settings } from '#shared/settings';
import { add, emptyLine, type RoomContext, roomHeader, switchEl } from './window/blocks';

export async function drawNotify(ctx: RoomContext): Promise<void> {
  add(ctx, roomHeader('Notifications', 'What Tolvik tells you, and when it stays quiet.'));
  const settings = await orNull(bridge.getSettings());
  // Without settings there are no values to set the controls to, so the room ends with one line
  // instead of switches in a guessed position.
  if (!settings) return add(ctx, card({}, emptyLine('Settings could not be read.')));
  // A switch is off only when its stored value is exactly false; a missing value shows as on. Each
  // one writes just its own key, and `switchEl` deals with a write that fails.
  const switches = kinds(settings).map(({ key, title, hint, label }) =>
    listRow({
      title,
      subtitle: hint,
      end: switchEl(settings[key] !== false, label, (on) => bridge.setSettings({ [key]: on })),
    }),
  );
  const quiet = listRow({ title: 'Quiet hours', subtitle: 'Nothing between these times', end: quietHours(settings) });
  add(ctx, card({ flush: true, class: 'tcr-line' }, list(switches, quiet)));
}

/**
 * The `as const` keeps each key as a literal type, which lets the caller index the settings with
 * it. The digest time is put into the hint when the room is drawn.
 */
function kinds({ digest_hour, digest_minute }: Settings) {
  return [
    {
      key: 'notify_payments',
      title: 'A payment waits for you',
      hint: 'When an operator asks you, or the bank needs you',
      label: 'Payments waiting',
    },
    {
      key: 'notify_missing_docs',
      title: 'Receipts still missing',
      hint: 'Once a week, per company',
      label: 'Missing receipts',
    },
    {
      key: 'notify_digest',
      title: 'A morning summary',
      hint: `At ${pad2(digest_hour)}:${pad2(digest_minute)}, what is open today`,
      label: 'Morning summary',
    },
  ] as const;
}

function hourWords(hour: number): string {
  return `${pad2(hour)}:00`;
}

function quietHours(settings: Settings): HTMLElement {
  // The last pair known to be stored. A failed write puts both fields back to it, so it must
  // change only after a write has succeeded.
  let saved = { start: settings.quiet_hours_start, end: settings.quiet_hours_end };
  const hours = range(24).map((hour) => ({ value: String(hour), label: hourWords(hour) }));
  const from = select(hours, { label: 'Quiet from', value: String(saved.start), onChange: save });
  const to = select(hours, { label: 'Quiet until', value: String(saved.end), onChange: save });

  async function save(): Promise<void> {
    // Either field starts the save, and both are read, so the two hours are always written
    // together. The select values are strings and become numbers again here.
    const [start, end] = [Number(from.value), Number(to.value)];
    try {
      await bridge.setSettings({ quiet_hours_start: start, quiet_hours_end: end });
      saved = { start, end };
      // Equal hours are announced as off. The start may be later than the end: 22 and 7 are
      // accepted and read as quiet from 22:00 to 07:00.
      toast(start === end ? 'Quiet hours off' : `Quiet from ${hourWords(start)} to ${hourWords(end)}`);
    } catch (error) {
      // Setting a select's value from code fires no change event, so putting the old hours back
      // does not start another save.
      from.value = String(saved.start);
      to.value = String(saved.end);
      toastError(error);
    }
  }

  // Swaps the button for the two selects, which stay until the room is drawn again. `holder` is
  // declared further down, which works because this runs only on a click, after the declaration.
  const edit = () => {
    fill(holder, from, '–', to);
    from.focus();
  };
  const span = `${hourWords(saved.start)} – ${hourWords(saved.end)}`;
  const holder: HTMLElement = row({}, button(span, { title: 'Change the quiet hours', onClick: edit }));
  return holder;
}
