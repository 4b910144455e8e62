/** The host's script inside the app's own pages. It runs before any script of theirs. */
import type { PageLink } from '#bridge/wire';
import { PAGE_END_KEY, type PageBoot, type PageEnd, type PageMessageKind, POST_BINDING } from '../page-protocol';
import { watchFiles } from './file-paths';
import { hideBrowser, keepPageInPlace } from './guards';
import { installMenu } from './menu';
import { betweenPresses } from './presses';

/** Null in a frame and on any page that is not the app's own. */
export function connectPage(boot: PageBoot): PageLink | null {
  // The binding is kept in this closure and removed from the global scope before the check below,
  // so frames and foreign pages lose sight of it too.
  const binding: (payload: string) => void = Reflect.get(globalThis, POST_BINDING);
  Reflect.deleteProperty(globalThis, POST_BINDING);
  if (window !== window.top || location.origin !== boot.origin) return null;

  const post = (kind: PageMessageKind, body: string) => binding(`${kind}:${body}`);
  const files = watchFiles((batch) => post('files', batch));
  const menu = installMenu(boot, (id) => post('menu', String(id)));
  keepPageInPlace((url) => post('new-window', url));
  hideBrowser(boot.isMac);
  for (const event of ['focus', 'blur', 'load']) {
    // Asks the document instead of going by the event's name. `load` reports a window that had the
    // focus from the start.
    addEventListener(event, () => post('focus', String(document.hasFocus())));
  }

  let receiver: ((message: string) => void) | undefined;
  // Messages that arrive before `receive` has set a receiver are dropped.
  const deliver = betweenPresses((message) => receiver?.(message));
  const held = new Map<number, string>();
  const end: PageEnd = {
    hold: (number, part) => void held.set(number, (held.get(number) ?? '') + part),
    deliver(rest, number = 0) {
      // A message that came whole has nothing held, so `rest` is all of it. The entry is deleted
      // so that number 0 can serve again.
      const message = (held.get(number) ?? '') + rest;
      held.delete(number);
      deliver(message);
    },
    setMenu: menu.set,
    fileAt: files.fileAt,
    setPaths: files.setPaths,
  };
  // Defined without `writable` or `configurable`, and frozen, so page scripts can neither replace
  // it nor change its methods.
  Object.defineProperty(globalThis, Symbol.for(PAGE_END_KEY), { value: Object.freeze(end) });
  return {
    greeting: boot.greeting,
    send: (message) => post('bridge', message),
    receive(next) {
      receiver = next;
    },
    pathForFile: files.pathOf,
  };
}
