/*
 * Asks the person for a choice, a path or files through a small browser window opened for each
 * question. The `Dialogs` methods shape a form and pass it to `ask`, which opens the window, has
 * `show` run the dialog script in it and closes it again. The answer comes back as a button index
 * with paths, and a closed window as null, which each method turns into its own form of
 * cancelling.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { CDPSession } from 'puppeteer-core';
import type { Dialogs } from '../host';
import { acceptedExtensions } from '../os/file-filters';
import { systemFolder } from '../os/folders';
import { unlessGone } from './launch';
import type { DialogAnswer, DialogForm } from './page/dialog';
import type { ChromiumWindows } from './windows';

const SIZE = { width: 520, height: 260 };

/** What a dialog takes over from the app's page, so that it follows Night and Day. */
const LOOK = [
  'color-scheme',
  '--raised',
  '--control',
  '--field',
  '--hairline-strong',
  '--text',
  '--text-secondary',
  '--accent',
  '--accent-text',
  '--on-fill',
];

/** Dialogs in a small window of ours, for a desktop that has no tool for them. */
export function createWindowDialogs(windows: ChromiumWindows, buildFolder: string, appName: () => string): Dialogs {
  const { browser } = windows;

  /** Null when the window was closed. */
  async function ask(title: string | undefined, form: DialogForm): Promise<DialogAnswer | null> {
    const source = await readFile(join(buildFolder, 'dialog.js'), 'utf8');
    const look = (await windows.pages()[0]?.rootStyle(LOOK)) ?? '';
    const { session, targetId } = await browser.openAppWindow({
      title: title ?? appName(),
      size: SIZE,
      minSize: SIZE,
      background: 'Canvas',
    });
    // The window is closed whether an answer came or the script failed. `show` has read the picked
    // files by then, which it could not do afterwards.
    try {
      return await unlessGone(show(session, source, form, look));
    } finally {
      await browser.closeTarget(targetId);
    }
  }

  // A relative entry such as `tax/2024.pdf` lands under the documents folder, while an absolute
  // one stays as typed. Cancelling, closing the window or leaving the field empty gives null.
  async function askPath(message: string, action: string, path = systemFolder('documents')): Promise<string | null> {
    const answer = await ask(undefined, { message, buttons: [action, 'Cancel'], path });
    const [typed] = answer?.button === 0 ? answer.paths : [];
    return typed ? resolve(systemFolder('documents'), typed) : null;
  }

  const dialogs: Dialogs = {
    async message({ title, message, detail, buttons }) {
      // Closing the window counts as the last button, so callers put the harmless choice there:
      // for Replace and Cancel it gives 1.
      return (await ask(title, { message, detail, buttons }))?.button ?? buttons.length - 1;
    },
    async openFiles({ title = 'Choose a file', filters = [], multiple = false }) {
      const accept = (acceptedExtensions(filters) ?? []).map((extension) => `.${extension}`).join(',');
      const answer = await ask(undefined, { message: title, buttons: ['Open', 'Cancel'], files: { accept, multiple } });
      return answer?.button === 0 ? answer.paths : [];
    },
    async saveFile({ title = 'Save as', defaultPath }) {
      const path = await askPath(title, 'Save', defaultPath);
      // A null or a path not yet taken is returned at once. Only an existing file leads to a
      // second dialog, and declining there cancels the save.
      if (!path || !existsSync(path)) return path;
      const message = `“${basename(path)}” already exists. Replace it?`;
      return (await dialogs.message({ message, buttons: ['Replace', 'Cancel'] })) === 0 ? path : null;
    },
    async chooseFolder({ title = 'Choose a folder', defaultPath }) {
      const path = await askPath(title, 'Choose', defaultPath);
      // The path is typed and may not exist yet. `recursive` also creates missing parents and
      // accepts a folder that is already there.
      if (path) await mkdir(path, { recursive: true });
      return path;
    },
  };
  return dialogs;
}

/**
 * The script and the call to it travel as one expression, whose promise is awaited for the answer.
 * `JSON.stringify` turns the form into a literal, so quotes or line breaks in a message cannot
 * break the expression.
 */
async function show(session: CDPSession, source: string, form: DialogForm, look: string): Promise<DialogAnswer> {
  const { result } = await session.send(
    'Runtime.evaluate',
    {
      expression: `${source}\ndialog.ask(${JSON.stringify(form)}, ${JSON.stringify(look)})`,
      awaitPromise: true,
      returnByValue: true,
    },
    // The person takes as long as they like.
    { timeout: 0 },
  );
  const answer: DialogAnswer = result.value;
  return form.files ? { ...answer, paths: await pickedPaths(session) } : answer;
}

/**
 * A page's script cannot see where a picked file lies, so each `File` is fetched as a remote
 * object and the browser is asked for its path. The index is the number of paths found so far:
 * after two files, `files[2]` is undefined, has no `objectId` and ends the loop.
 */
async function pickedPaths(session: CDPSession): Promise<string[]> {
  const paths: string[] = [];
  for (;;) {
    const expression = `document.querySelector('input').files[${paths.length}]`;
    const { objectId } = (await session.send('Runtime.evaluate', { expression })).result;
    if (!objectId) return paths;
    paths.push((await session.send('DOM.getFileInfo', { objectId })).path);
  }
}
