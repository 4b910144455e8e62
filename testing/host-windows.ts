/** Windows with nothing drawn in them. A test plays their pages. */
import { eventChannel } from '#bridge/channels';
import type { CoreEvents, EventName } from '#bridge/events';
import { type Bridge, createBridge } from '#bridge/page-bridge';
import { decodeCoreMessage } from '#bridge/wire';
import type { BridgeEnd, HostWindow, LinkPolicy, PageOptions, PageWindow, PopupOptions, Windows } from '#host/host';

class TestWindow<Options> implements HostWindow {
  readonly loaded = Promise.resolve();
  readonly #closing = Promise.withResolvers<void>();
  readonly closed = this.#closing.promise;
  #isClosed = false;
  /** How often it was brought to the front. */
  timesFocused = 0;

  constructor(
    readonly id: number,
    readonly options: Options,
  ) {}

  isClosed(): boolean {
    return this.#isClosed;
  }

  focus(): void {
    this.timesFocused += 1;
  }

  close(): void {
    this.#isClosed = true;
    this.#closing.resolve();
  }
}

/** The page's end of the bridge, and a record of what it heard. */
export class PageEnd {
  readonly bridge: Bridge;
  readonly #heard: string[] = [];
  #receiver = (_text: string) => {};

  constructor(greeting: string, send: (text: string) => void) {
    this.bridge = createBridge({
      greeting,
      send,
      receive: (receiver) => {
        this.#receiver = receiver;
      },
      pathForFile: () => '',
    });
  }

  receive(text: string): void {
    this.#heard.push(text);
    this.#receiver(text);
  }

  /** The values of each such event so far, oldest first. */
  events<Name extends EventName>(name: Name): CoreEvents[Name][] {
    const values = this.#heard
      .map(decodeCoreMessage)
      .flatMap((message) =>
        message.kind === 'event' && message.channel === eventChannel(name) ? [message.values] : [],
      );
    // `emit` checked them against the same map.
    return values as CoreEvents[Name][];
  }
}

export class TestPageWindow extends TestWindow<PageOptions> implements PageWindow {
  readonly page: string;
  readonly end: PageEnd;
  /** Plays a person who stays with what is typed there. */
  holdsUnsaved = false;

  constructor(id: number, options: PageOptions, core: BridgeEnd) {
    super(id, options);
    this.page = options.page;
    // As in a real window, a handler never runs inside the page's call.
    this.end = new PageEnd(core.greeting(), (text) =>
      queueMicrotask(() => core.receive(this, text, (reply) => this.send(reply))),
    );
  }

  send(message: string): void {
    if (!this.isClosed()) this.end.receive(message);
  }

  async reload(): Promise<boolean> {
    return !this.holdsUnsaved;
  }
}

class TestPopup extends TestWindow<PopupOptions> {
  /** Plays a link or a redirect. Answers whether the core let it load. */
  navigate(url: string): boolean {
    return this.options.allowNavigation?.(url) ?? true;
  }
}

export class TestWindows implements Windows {
  readonly pageOrigin = 'https://thistlecomb.localhost';
  /** Every pop-up so far, closed ones included. */
  readonly popups: TestPopup[] = [];
  readonly #opened: (TestPageWindow | TestPopup)[] = [];
  bridgeEnd: BridgeEnd | null = null;
  linkPolicy: LinkPolicy | null = null;
  /** False plays a person who is working in another application. */
  hasFocus = true;

  connectBridge(end: BridgeEnd): void {
    this.bridgeEnd = end;
  }

  setLinkPolicy(policy: LinkPolicy): void {
    this.linkPolicy = policy;
  }

  openPage(options: PageOptions): TestPageWindow {
    if (!this.bridgeEnd) throw new Error('A page was opened before the bridge was connected.');
    const window = new TestPageWindow(this.#opened.length + 1, options, this.bridgeEnd);
    this.#opened.push(window);
    return window;
  }

  openPopup(options: PopupOptions): HostWindow {
    const popup = new TestPopup(this.#opened.length + 1, options);
    this.#opened.push(popup);
    this.popups.push(popup);
    return popup;
  }

  pages(): TestPageWindow[] {
    return this.all().filter((window) => window instanceof TestPageWindow);
  }

  all(): (TestPageWindow | TestPopup)[] {
    return this.#opened.filter((window) => !window.isClosed());
  }

  focused(): HostWindow | null {
    return this.hasFocus ? (this.all().at(-1) ?? null) : null;
  }
}
