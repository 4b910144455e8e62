/*
 * Shows file pickers and message boxes by running zenity and reading its exit status and printed
 * output. File dialogs go through choose, message boxes straight to the zenity helper, and both
 * turn a dismissal into an ordinary answer: an empty list, null or a button index. A higher
 * status, or a tool that cannot be run, rejects.
 */
import type { Dialogs, FileFilter, SaveDialog } from '../host';
import { runTool } from './tools';

/** The status for the cancel button, an extra button and a closed window alike. */
const DISMISSED = 1;

async function zenity(args: string[]): Promise<{ accepted: boolean; output: string }> {
  const { status, output } = await runTool('zenity', args);
  if (status > DISMISSED) throw new Error('The dialog could not be shown.');
  return { accepted: status === 0, output };
}

/** Patterns are matched by case, and cameras write "JPG". */
function filterArgument({ name, extensions }: FileFilter): string {
  const patterns = extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]);
  return `--file-filter=${name} | ${patterns.join(' ') || '*'}`;
}

async function choose({ title, defaultPath, filters = [] }: SaveDialog, flags: string[]): Promise<string[]> {
  const { accepted, output } = await zenity([
    '--file-selection',
    ...flags,
    ...(title ? [`--title=${title}`] : []),
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
    ...filters.map(filterArgument),
  ]);
  // With the newline separator, two picked files come back as two lines.
  return accepted ? output.split('\n').filter(Boolean) : [];
}

export const zenityDialogs: Dialogs = {
  openFiles: (options) => choose(options, options.multiple ? ['--multiple', '--separator=\n'] : []),
  saveFile: async (options) => (await choose(options, ['--save', '--confirm-overwrite']))[0] ?? null,
  chooseFolder: async (options) => (await choose(options, ['--directory']))[0] ?? null,
  async message({ title = '', message, detail, buttons }) {
    const [first = 'OK', ...others] = buttons;
    const { accepted, output } = await zenity([
      others.length > 0 ? '--question' : '--info',
      '--no-markup',
      `--title=${title}`,
      `--text=${detail ? `${message}\n\n${detail}` : message}`,
      `--ok-label=${first}`,
      ...others.slice(-1).map((label) => `--cancel-label=${label}`),
      ...others.slice(0, -1).map((label) => `--extra-button=${label}`),
    ]);
    if (accepted) return 0;
    // An extra button prints its label; the cancel button and a closed window do not. With buttons
    // Save, Discard and Cancel, pressing Discard gives 1, while Cancel or closing the window gives
    // 2, the last index.
    return buttons.includes(output) ? buttons.indexOf(output) : others.length;
  },
};
