/** The check of a file, and the import that applies it. */
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import { categoriesInForce, forgetCheck, takeCheck, type Wizard } from './state';

/** The file or the yacht's records are no longer what was checked. */
const NOT_AS_CHECKED = 2883;

/** One request at a time. `draw` shows each change of the wizard. */
async function whileBusy(wizard: Wizard, draw: () => void, work: () => Promise<void>): Promise<void> {
  // A call made while another runs is dropped, not queued: its `work` never starts.
  if (wizard.busy) return;
  wizard.busy = true;
  wizard.error = null;
  // Drawn before the wait, so that the busy state shows and the former error is gone while the
  // request runs.
  draw();
  await work();
  wizard.busy = false;
  draw();
}

export function check(wizard: Wizard, draw: () => void): Promise<void> {
  return whileBusy(wizard, draw, async () => {
    const { mcId, file, kind, mapping } = wizard;
    if (!file) return;
    // With no column changed this is `false`, which adds nothing when spread, so the request has
    // no `mapping` at all and the service matches the columns itself.
    const chosen = Object.keys(mapping).length > 0 && { mapping };
    const answer = await orRefusal(bridge.provImportRun(mcId, { kind, token: file.token, dry_run: true, ...chosen }));
    if (answer.ok) takeCheck(wizard, answer.answer);
    else wizard.error = answer.error;
  });
}

export async function pickFile(wizard: Wizard, draw: () => void): Promise<void> {
  // The picker opens outside `whileBusy`, so it needs its own test to stay shut while a request
  // runs.
  if (wizard.busy) return;
  const file = await bridge.provImportPick();
  // Without a picked file the earlier one stays, together with its check and choices.
  if (!file) return;
  // Must come before the new check: otherwise the columns chosen for the former file would be sent
  // with the token of this one, and its answer would stay on screen if the check were refused.
  forgetCheck(wizard);
  wizard.file = file;
  await check(wizard, draw);
}

/** Applies exactly the last check. */
export function importChecked(wizard: Wizard, draw: () => void): Promise<void> {
  return whileBusy(wizard, draw, async () => {
    const { mcId, file, kind, answer: checked } = wizard;
    if (!file || !checked) return;
    const categories = categoriesInForce(wizard);
    const { import_uid } = checked;
    // The column choices are not sent again. `import_uid` names the check that was made with them,
    // and only the categories are added here.
    const input = { kind, token: file.token, dry_run: false, import_uid, categories };
    const answer = await orRefusal(bridge.provImportRun(mcId, input));
    if (answer.ok) {
      wizard.done = answer.answer;
      toast(`${file.name} imported · ${answer.answer.summary}`);
      return;
    }
    const isStale = answer.code === NOT_AS_CHECKED;
    // One closing full stop is cut so that the advice can follow: “The file changed.” becomes “The
    // file changed — Check again, then Import.”
    wizard.error = isStale ? `${answer.error.replace(/\.$/, '')} — Check again, then Import.` : answer.error;
    // Makes `whyNotImported` ask for a new check until `takeCheck` clears the flag. Another
    // refusal leaves the flag as it was.
    wizard.dirty ||= isStale;
  });
}
