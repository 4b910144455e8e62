/*
 * Gives the pages two operations for personal accounts: one answers the state kept on this Mac,
 * the other runs a call chosen by name. The name is looked up in a table, and entries about one
 * account first turn the id they are given into the account's UID. Arguments arrive as `unknown`
 * and are brought into shape here. An unknown name, a missing UID or an error thrown by a call
 * comes back as a refusal with a sentence for the page.
 */
import type { Operations, Sender } from '#bridge/operations';
import { log } from '#core/base/log';
import { errorText } from '#shared/errors';
import type { PersonalFailure } from '#shared/personal-account';
import { idOf, isKeyOf, list, text, textOrNull } from '#shared/values';
import * as calls from './calls';
import { accountUidOf, personalState } from './state';

/** Lets a call about one account take the id of any of its banks. */
function onAccount<Rest extends unknown[], Result>(run: (uid: string, ...rest: Rest) => Promise<Result>) {
  return async (id: unknown, ...rest: Rest): Promise<Result | PersonalFailure> => {
    const uid = accountUidOf(idOf(id));
    // Nothing is sent without a UID. The id 999 in the tests ends here, with status 0.
    return uid ? run(uid, ...rest) : calls.failure('This account has no Tolvik UID yet.');
  };
}

function personalCalls() {
  return {
    home: calls.home,
    open: (currency?: unknown) => calls.open(textOrNull(currency)),
    summary: onAccount(calls.summary),
    access: onAccount(calls.access),
    setTabs: onAccount((uid, on: unknown, off: unknown) => calls.setTabs(uid, list(on).map(text), list(off).map(text))),
    exportNow: onAccount(calls.exportNow),
    exportSave: onAccount(calls.exportSave),
    remove: onAccount(calls.remove),
    restore: onAccount(calls.restore),
    owedToMe: calls.owedToMe,
    myCompanies: calls.myCompanies,
  };
}

/** Each operation of `personalCall` by its name. */
export type PersonalCalls = ReturnType<typeof personalCalls>;

/** What `personalCall` answers for the operation of that name. */
export type PersonalAnswer<Name extends keyof PersonalCalls> = Awaited<ReturnType<PersonalCalls[Name]>>;

type AnyAnswer = PersonalAnswer<keyof PersonalCalls>;

async function personalCall(name: string, args: unknown[]): Promise<AnyAnswer> {
  const known = personalCalls();
  // Inherited names must not count as operations: `toString` is found on any object, but is no key
  // of this table.
  if (!isKeyOf(name, known)) return calls.failure('Unknown personal-account operation');
  try {
    const [first, second, third] = args;
    // The `await` keeps a rejected promise inside this `try`; without it the error would pass the
    // catch. At most three arguments are handed on.
    return await known[name](first, second, third);
  } catch (error) {
    log.warn(`[personal] ${name} failed: ${errorText(error, 160)}`);
    // The error's own text is the answer, cut at 200, and the general sentence steps in when that
    // text is empty.
    return calls.failure(errorText(error, 200) || 'Something went wrong — try again.');
  }
}

export const personalOperations = {
  personalState: (_sender: Sender) => personalState(),
  personalCall: (_sender: Sender, name: keyof PersonalCalls, ...args: unknown[]) => personalCall(name, args),
} satisfies Operations;
