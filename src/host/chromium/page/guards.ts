/** With the command key: reload, print, save, open, find, view source, history, downloads, bookmarks, tabs. */
const BROWSER_COMMAND_KEYS = new Set([...'rpsofguhjdlntke']);
/** With Shift or Option too: developer tools, bookmarks, profiles, tab search, clearing history. */
const BROWSER_TOOL_KEYS = new Set([...'icbma', 'delete']);
const BROWSER_FUNCTION_KEYS = new Set([
  'F1',
  'F3',
  'F5',
  'F6',
  'F7',
  'F12',
  'BrowserBack',
  'BrowserForward',
  'BrowserRefresh',
]);
/** On a Mac Command-H is the system's own, and history and settings have keys of their own. */
const MAC_COMMAND_KEYS = new Set([...'rpsofgjdlntky[],']);

/** Hands each request for a new window to the host, and stops the navigations that never reach the network. */
export function keepPageInPlace(onNewWindow: (url: string) => void): void {
  window.open = (url) => {
    onNewWindow(String(url ?? ''));
    return null;
  };

  const onLinkClick = (event: MouseEvent): void => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download') || event.button > 1) return;
    const isModified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (link.target !== '_blank' && link.protocol !== 'mailto:' && !isModified) return;
    event.preventDefault();
    onNewWindow(link.href);
  };
  addEventListener('click', onLinkClick);
  addEventListener('auxclick', onLinkClick);

  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (!sameDocument && event.downloadRequest === null && !url.startsWith(`${location.origin}/`))
      event.preventDefault();
  });
}

function isBrowserShortcut(event: KeyboardEvent, isMac: boolean): boolean {
  if (BROWSER_FUNCTION_KEYS.has(event.key)) return true;
  if (!isMac && event.altKey && ['ArrowLeft', 'ArrowRight', 'Home'].includes(event.key)) return true;
  // Control with Alt is how some keyboards type a letter.
  if (isMac ? !event.metaKey : !event.ctrlKey || event.altKey) return false;
  const key = (event.altKey ? event.code.replace('Key', '') : event.key).toLowerCase();
  if ((isMac ? MAC_COMMAND_KEYS : BROWSER_COMMAND_KEYS).has(key)) return true;
  return (event.shiftKey || event.altKey) && BROWSER_TOOL_KEYS.has(key);
}

/** Cancels what the browser would do by itself. The page still hears each event. */
export function hideBrowser(isMac: boolean): void {
  const cancel = (event: Event) => event.preventDefault();
  addEventListener('keydown', (event) => isBrowserShortcut(event, isMac) && cancel(event), { capture: true });
  addEventListener('contextmenu', cancel, { capture: true });

  // A file dropped beside a drop zone would be opened in place of the page.
  const refuseFiles = (event: DragEvent): void => {
    const isFileField = event.target instanceof HTMLInputElement && event.target.type === 'file';
    if (event.defaultPrevented || isFileField || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  addEventListener('dragover', refuseFiles);
  addEventListener('drop', refuseFiles);
}
