/** The messages that have come and gone, one click away. */
import { MessageSquareText } from 'lucide';
import { button, iconButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { onPageEvent } from '#pages/kit/page-events';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { muted, toned } from '#pages/kit/text';
import { type RecentMessage, recentMessages } from '#pages/kit/toast';
import { now } from '#shared/clock';
import { localDay, localTime } from '#shared/days';
import { listDay } from '../time-words';

/**
 * `today` is a moment, not a day: both stamps are reduced to their local day before they are
 * compared. A message from 23:59 therefore gets its day in front from midnight on, though it is
 * only minutes old.
 */
export function recentRows(messages: readonly RecentMessage[], today: number) {
  return messages.map(({ text, at, tone }) => ({
    time: localDay(at) === localDay(today) ? localTime(at) : `${listDay(at)}, ${localTime(at)}`,
    text,
    isError: tone === 'error',
  }));
}

/**
 * The button stays hidden while there are no messages.
 */
export function recentMessagesButton(): HTMLElement {
  const opener = iconButton(MessageSquareText, 'Recent messages', { size: 'small', onClick: openRecentMessages });
  const show = () => {
    opener.hidden = recentMessages().length === 0;
  };
  // The event covers later messages only, so `show` is also called once by hand for those that
  // came before the footer was drawn.
  onPageEvent('quendrill:message', show);
  show();
  return opener;
}

/**
 * Takes the messages as they are at the click; an open sheet isn't redrawn when another arrives.
 */
function openRecentMessages(): void {
  const items = recentRows(recentMessages(), now()).map(({ time, text, isError }) =>
    el('li', {}, muted(time), isError ? toned('bad', text) : el('span', {}, text)),
  );
  const body = [
    items.length > 0
      ? el('ol', { class: 'recent-messages', 'aria-label': 'Recent messages, newest first' }, items)
      : 'No messages yet.',
    muted('The last ten messages since the app opened.'),
  ];
  // `sheet` is declared after this handler, which works because the handler reads it only on a
  // click, when the sheet is open. The button has to exist first, as it is both the footer and the
  // first focus.
  const close = button('Close', { kind: 'primary', onClick: () => sheet.close() });
  const sheet = openSheet({
    card: sheetCard({ title: 'Recent messages', body, footer: close, width: 460 }),
    focus: close,
  });
}
