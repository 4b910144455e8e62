import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { readTextFile } from '#core/base/files';

const TOOLS = ['zenity', 'notify-send', 'xdg-open', 'xsel'] as const;

/** The desktop around the app, played by programs that stand first on its PATH. A dialog with no answer is cancelled. */
export class Desktop {
  /** What makes the app use these programs. */
  readonly env: Record<string, string>;
  readonly #folder: string;
  #answers = 0;

  constructor(folder: string) {
    this.#folder = folder;
    for (const name of ['bin', 'answers', 'calls']) mkdirSync(join(folder, name), { recursive: true });
    writeFileSync(join(folder, 'clipboard'), '');
    const script = readFileSync(join(import.meta.dirname, 'desktop-tool.sh'));
    for (const tool of TOOLS) writeFileSync(join(folder, 'bin', tool), script, { mode: 0o755 });
    this.env = { THISTLECOMB_DESKTOP: 'freedesktop', PATH: `${join(folder, 'bin')}${delimiter}${process.env.PATH}` };
  }

  /** Queues the answer to a dialog: its paths, or the label of its button. With neither, it is cancelled. */
  answerDialog(...pathsOrButton: string[]): void {
    writeFileSync(join(this.#folder, 'answers', String(++this.#answers).padStart(6, '0')), pathsOrButton.join('\n'));
  }

  /** The arguments of each dialog so far, as one text. */
  dialogs(): string[] {
    return this.#calls('zenity').map((args) => args.join(' '));
  }

  /** The links, files and folders handed to the system. */
  opened(): string[] {
    return this.#calls('xdg-open').flat();
  }

  /** From now on each notification that leads somewhere is clicked as soon as it shows. */
  clickNotifications(): void {
    writeFileSync(join(this.#folder, 'clicks'), '');
  }

  notifications(): { title?: string; body?: string }[] {
    return this.#calls('notify-send').map((args) => ({ title: args.at(-2), body: args.at(-1) }));
  }

  /** The clipboard as the core sees it. A page has the browser's. */
  get clipboard(): string {
    return readFileSync(join(this.#folder, 'clipboard'), 'utf8');
  }

  set clipboard(text: string) {
    writeFileSync(join(this.#folder, 'clipboard'), text);
  }

  #calls(tool: (typeof TOOLS)[number]): string[][] {
    const calls = readTextFile(join(this.#folder, 'calls', tool)) ?? '';
    return calls
      .split('\x1e')
      .slice(0, -1)
      .map((call) => call.split('\x1f').slice(0, -1));
  }
}
