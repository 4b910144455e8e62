/*
 * Shows macOS dialogs by running one fixed JavaScript for Automation script through `osascript`.
 * Each dialog method turns its options into the names that the system's standard additions use and
 * calls `standardAddition`, which returns a list of strings. An empty list means cancelled, and
 * each method maps it to its own answer.
 */
import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { parseJson, text, texts } from '#shared/values';
import type { Dialogs } from '../host';
import { acceptedExtensions } from './file-filters';
import { runTool } from './tools';

/** Calls one standard addition. Every value travels as JSON in an argument, so none can become script. */
const SCRIPT = `function run([command, json]) {
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const { subject, options } = JSON.parse(json);
  if (options.defaultLocation) options.defaultLocation = Path(options.defaultLocation);
  if (command !== 'displayNotification') app.activate();
  try {
    const answer = subject === undefined ? app[command](options) : app[command](subject, options);
    return JSON.stringify(answer ? [].concat(answer.buttonReturned || answer).map(String) : []);
  } catch (error) {
    if (error.errorNumber === -128) return '[]';
    throw error;
  }
}`;

type Command = 'chooseFile' | 'chooseFileName' | 'chooseFolder' | 'displayDialog' | 'displayNotification';

/** Answers the chosen paths or the pressed button; nothing when the person cancelled. */
export async function standardAddition(command: Command, options: object, subject?: string): Promise<string[]> {
  // Undefined values drop out of the JSON, so the script sees only the options that were given,
  // and calls without a subject when there is none.
  const request = JSON.stringify({ subject, options });
  const { status, output } = await runTool('osascript', ['-l', 'JavaScript', '-e', SCRIPT, command, request]);
  // Cancelling also ends with status 0, since the script turns error -128 into an empty list.
  if (status !== 0) throw new Error('The dialog could not be shown.');
  return texts(parseJson(output));
}

/** The system refuses to start in a folder that is not there. */
function existing(folder: string | undefined): string | undefined {
  return folder && existsSync(folder) ? folder : undefined;
}

export const macosDialogs: Dialogs = {
  openFiles: ({ title, defaultPath, filters, multiple = false }) =>
    standardAddition('chooseFile', {
      withPrompt: title,
      defaultLocation: existing(defaultPath),
      ofType: filters && acceptedExtensions(filters),
      multipleSelectionsAllowed: multiple,
    }),
  async saveFile({ title, defaultPath }) {
    // For `/a/b.pdf` the name offered is `b.pdf` and the folder `/a`; if that folder is missing,
    // the name is still offered.
    const [path] = await standardAddition('chooseFileName', {
      withPrompt: title,
      defaultName: defaultPath && basename(defaultPath),
      defaultLocation: existing(defaultPath && dirname(defaultPath)),
    });
    return path ?? null;
  },
  async chooseFolder({ title, defaultPath }) {
    const [path] = await standardAddition('chooseFolder', {
      withPrompt: title,
      defaultLocation: existing(defaultPath),
    });
    return path ?? null;
  },
  async message({ title, message, detail, buttons }) {
    const [pressed] = await standardAddition(
      'displayDialog',
      // The default button stands on the right.
      { withTitle: title, buttons: buttons.toReversed(), defaultButton: buttons[0] },
      detail ? `${message}\n\n${detail}` : message,
    );
    // With Save and Cancel given, Save answers 0 and a cancelled box 1. Labels must differ, since
    // `indexOf` finds the first match.
    return pressed === undefined ? buttons.length - 1 : buttons.indexOf(text(pressed));
  },
};
