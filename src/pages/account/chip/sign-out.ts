/*
 * Shows the sheet that signs this computer out and either keeps its data locked or deletes it. The
 * sheet opens at once, and two answers from the bridge adjust it later: whether the apps can sign
 * out together, and whether the service is reachable. Confirming asks again before a deletion,
 * signs out, reloads the identity and opens the sign-in with a sentence on the outcome. The sheet
 * is marked busy meanwhile, which blocks a second start.
 */
import { allAccess } from '#pages/companies/access';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, runAction } from '#pages/kit/button';
import { checkbox, radioGroup } from '#pages/kit/choice';
import { fill } from '#pages/kit/el';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { forgetStored } from '#pages/kit/storage';
import { muted, toned } from '#pages/kit/text';
import { isAnswering } from '#pages/sync/freshness';
import { removalMessage } from '#pages/sync/unsent';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, joinWords } from '#shared/text';
import { getStatus, reloadIdentity } from '../identity';
import { openSignIn } from '../identity/opener';
import { hasLapsed, mainEmail } from '../identity/words';
import { sheet } from '../light-sheet';

const TITLE = 'Sign out this Mac';
const NOT_TOLD = `${SERVICE_NAME} could not be told.`;
const OFFLINE = 'This Mac is offline. Nobody can sign in on it again until it has a connection.';
/** As behind the sign-in page of a harbour's Wi-Fi. */
const UNREACHED = `${SERVICE_NAME} can’t be reached just now. Nobody can sign in on this Mac again until it can.`;
const UNSENT = 'What you have not shared yet, such as orders and notes, is sent once you sign in here again.';

const CHOICES = [
  {
    value: 'keep',
    label: 'Keep my data hidden until I sign in again',
    hint: 'Your companies stay on this Mac, locked, and are back when you sign in.',
  },
  {
    value: 'remove',
    label: "Remove this Mac's data — for a shared crew laptop",
    hint: `Everything from your companies is deleted from this Mac. It stays on ${SERVICE_NAME}.`,
  },
] as const;

const REMOVAL_WORDS = `Every company you signed in to is deleted from this Mac. You can sign in again later and it comes back from ${SERVICE_NAME}.`;

/**
 * An incomplete removal is spelled out with names, since what is left stays on the computer,
 * locked.
 */
function signedOutWords(removeData: boolean, notRemoved: string[]): string {
  if (!removeData) return 'Signed out. Your data on this Mac is locked until you sign in again.';
  if (notRemoved.length === 0) return "Signed out — this Mac's data was removed.";
  return `Signed out, but this could not be removed from this Mac: ${joinWords(notRemoved)}. It stays locked; sign in again to remove it.`;
}

async function isRemovalAgreed(): Promise<boolean> {
  // Limits the warning on unsent work to the companies in the access list.
  const removed = allAccess().map(({ managedClientId }) => managedClientId);
  return confirmSheet({
    title: "Remove this Mac's data?",
    message: await removalMessage(REMOVAL_WORDS, ({ companyId }) => removed.includes(companyId)),
    confirmLabel: 'Remove and sign out',
    danger: true,
  });
}

export function openSignOut({ remove = false }: { remove?: boolean } = {}): void {
  // Follows the radio choice and is read when the person confirms, not when the sheet opens.
  let removeData = remove;
  const choices = radioGroup(CHOICES, {
    label: 'Your data on this Mac',
    value: remove ? 'remove' : 'keep',
    cards: true,
    onChange(choice) {
      removeData = choice === 'remove';
    },
  });
  const everyApp = checkbox('Sign out of all Tolvik apps on this Mac', {
    hint: 'Quendrill, Thistlecomb and the Lanternwick on this Mac all sign out, which needs a connection. Your other devices stay signed in.',
  });
  everyApp.hidden = true;
  // A missing answer counts as no group: the box stays hidden and unchecked, and signOut then
  // takes the single-app call.
  void orNull(bridge.sessionDeviceGroup()).then((group) => everyApp.toggleAttribute('hidden', !group));
  const handsBack = muted('The bank connection is handed back first.');
  // The service takes it back only from whoever is signed in.
  handsBack.hidden = hasLapsed(getStatus());
  const offline = toned('warn');
  offline.hidden = true;
  void orNull(bridge.syncLogStatus()).then((log) => {
    // No log, or a service that answers, leaves the sheet as it was built.
    if (!log || isAnswering(log)) return;
    // The sentence on unsent work depends on the counts: with 2 pending, 1 waiting and 1 left, 3
    // is more than 1 and adds it; with 3 left it is omitted.
    fill(offline, joinPresent([log.online ? UNREACHED : OFFLINE, log.pending + log.waiting > log.left && UNSENT], ' '));
    offline.hidden = false;
    handsBack.hidden = true;
  });
  const confirm = button(TITLE, { kind: 'danger', onClick: () => void askThenSignOut() });
  const cancel = button('Cancel', { onClick: () => opened.close() });
  const opened = sheet(TITLE, 440, [choices, everyApp, handsBack, offline], [cancel, confirm]);

  async function askThenSignOut(): Promise<void> {
    // The removal question is awaited below, so a second click could otherwise start a second
    // sign-out.
    if (opened.isBusy()) return;
    setBusy(true);
    // Declining returns to this sheet with the choices as they were.
    if (removeData && !(await isRemovalAgreed())) return setBusy(false);
    // Handing the bank back takes a while, and from here on nothing can be called off.
    await runAction(confirm, () => signOut({ removeData }), 'Signing out…');
    setBusy(false);
  }

  function setBusy(busy: boolean): void {
    opened.setBusy(busy);
    cancel.disabled = busy;
  }

  async function signOut(options: { removeData: boolean }): Promise<void> {
    // Taken before signing out, because the reload below may leave no person, and the uid and
    // address are needed after it.
    const person = getStatus()?.person;
    const answer: { ok: boolean; error?: string; notRemoved: string[] } = everyApp.input.checked
      ? await bridge.sessionSignOutDevice(options)
      : await bridge.sessionSignOut(options);
    opened.close();
    await reloadIdentity();
    if (options.removeData && person) forgetStored(person.uid);
    const message = signedOutWords(options.removeData, answer.notRemoved);
    // A failed answer does not stop the flow. Its error, or NOT_TOLD if it has none, follows the
    // message: with data kept and no error given, the person reads that the data is locked and
    // then that the service could not be told.
    openSignIn(mainEmail(person), joinPresent([message, !answer.ok && (answer.error || NOT_TOLD)], ' '));
  }
}
