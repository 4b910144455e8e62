/** The officers whom the register names, and their screening against sanctions and watch lists. */
import { linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { unique } from '#shared/collections';
import type { Officer } from '#shared/company/verification';
import { callChecks, confirmPaid } from '../checks/calls';
import { amlChip, smallButton } from '../checks/parts';
import { itemRow, items, orDash, subheading } from '../parts';
import type { Holder } from './holder';
import { lookupOf, officerDetails, screenAllQuestion, screeningOf, screenQuestion } from './model';

/**
 * Draws from the holder's state alone, so a change shows at the next paint. Without an approved
 * look-up there is no section at all, while an approved one that names nobody still gets its
 * heading and a sentence.
 */
export function officers(holder: Holder): Content {
  const { list, isScreening } = holder.state;
  const lookup = lookupOf(list);
  if (!lookup) return null;
  const heading = subheading('Officers, as the register names them');
  const people = lookup.summary?.people ?? [];
  if (people.length === 0) return [heading, muted('The register’s answer names no officers.')];

  // False while a screening runs or AML is not configured, which takes away the row links and the
  // button for all together.
  const mayScreen = list?.configured?.aml === true && !isScreening;
  const rows = people.map((officer) => {
    const screening = screeningOf(officer, list);
    const label = screening ? 'Screen again' : 'Screen (AML)';
    return itemRow(
      [orDash(officer.name), amlChip(screening) ?? chip('Not screened')],
      officerDetails(officer),
      mayScreen && officer.name && linkButton(label, () => screenOne(holder, officer)),
    );
  });
  // Someone with two offices is listed twice, and paid for once.
  const names = unique(
    people.flatMap((officer) => (officer.name && !screeningOf(officer, list) ? [officer.name] : [])),
  );
  // The names are those not yet screened, so the button never pays again for someone who has a
  // result. For a single name it is left out, because that row's own link does the same.
  const all = smallButton(`Screen all (${names.length})`, () => screenAll(holder, names));
  return [heading, items(rows), mayScreen && names.length > 1 && row({}, all)];
}

/** Screenings are billed, so no repaint offers another while one runs. */
async function whileScreening(holder: Holder, run: () => Promise<string>): Promise<void> {
  // The flag goes up before the first paint, so the paid buttons are gone before the request
  // starts. The register is read again before the flag comes down, so the last paint has the new
  // list when it offers them again.
  holder.state.isScreening = true;
  holder.paint();
  holder.say(await run());
  await holder.readRegister();
  holder.state.isScreening = false;
  holder.paint();
}

/**
 * Announces the name before the call, so a run over several people shows whose turn it is. Callers
 * read the outcome from the answer's ok.
 */
function screen({ say, companyId }: Holder, name: Officer['name']) {
  say(`Screening ${name}…`);
  return callChecks('aml', companyId, { name });
}

/**
 * Declining the price returns before any state is touched, so nothing needs undoing or repainting.
 */
async function screenOne(holder: Holder, officer: Officer): Promise<void> {
  if (!(await confirmPaid(`Screen ${officer.name}`, screenQuestion(officer), 'Screen'))) return;
  await whileScreening(holder, async () => {
    const answer = await screen(holder, officer.name);
    return answer.ok ? `${officer.name}: screened.` : answer.error;
  });
}

async function screenAll(holder: Holder, names: readonly string[]): Promise<void> {
  if (!(await confirmPaid(`Screen ${names.length} officers`, screenAllQuestion(names), 'Screen all'))) return;
  await whileScreening(holder, async () => {
    let screened = 0;
    // One request at a time. A refused one is left out of the count and does not stop the rest:
    // three names with one refusal give "2 of 3 screened."
    for (const name of names) {
      if ((await screen(holder, name)).ok) screened += 1;
    }
    return `${screened} of ${names.length} screened.`;
  });
}
