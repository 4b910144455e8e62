/** Creating a personal account with an e-mailed code. */
import { Check } from 'lucide';
import type { SignedIn } from '#core/sign-in/session';
import { orRefusal } from '#pages/kit/answers';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { linkButton, runAction } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { field, textInput } from '#pages/kit/field';
import { strong } from '#pages/kit/text';
import { OPEN_ACCOUNT_URL } from '#shared/addresses';
import { signUpProblem } from '#shared/sign-up';
import { codeField, emailField, passwordField } from '../../controls';
import {
  browserLink,
  complain,
  type ErrorBox,
  errorBox,
  heading,
  links,
  note,
  primary,
  type SignInSheet,
  step,
} from '../steps';
import { emailProblem, NEW_CODE_SENT } from '../words';

const NO_INTERNET = 'No internet — creating an account needs a connection.';
const SENDING = 'Sending…';

/**
 * Lives at module level so that it outlasts the sheet: welcome sets it while the sheet is still
 * open, and takeWelcomedNewAccount can read it after the sheet has closed.
 */
let welcomedNewAccount = false;

/** Whether an account was just created here. Asking forgets it. */
export function takeWelcomedNewAccount(): boolean {
  // Copied before the flag is cleared, so of two calls in a row only the first can answer true.
  const welcomed = welcomedNewAccount;
  welcomedNewAccount = false;
  return welcomed;
}

/** Answers the action that opens the first step with an address filled in. */
export function signUpSteps(sheet: SignInSheet, backToSignIn: (address: string) => void): (address: string) => void {
  // The challenge and the address it was made for change together, and only after a code went out.
  // A refused resend therefore leaves the earlier challenge in use.
  let sent = { challenge: '', email: '' };
  const email = emailField('email');
  const emailError = errorBox(sheet);
  const emailStep = step(
    heading(
      'Create your account',
      'A personal Tolvik account. A company you work for invites you to it afterwards — or you open one.',
    ),
    field('Email', email),
    emailError,
    primary('Send me a code', sendFirstCode, { busyLabel: SENDING, fields: [email] }),
    links(linkButton('‹ Back to sign in', () => backToSignIn(email.value.trim()))),
    note('We send a 6-digit code to this address to make sure it is yours.'),
    // The service tells nobody who has an account before the code is typed.
    note('Invited by a company? Then you have an account: the invitation’s email lets you set its password.'),
  );

  // Stands in the heading from the start; sendCode fills in its text each time a code goes out, so
  // the step is built only once.
  const sentTo = el('span');
  // The keys double as field names: submit looks up `inputs[problem.field]` to find the input to
  // complain about, so they must match the names that signUpProblem answers.
  const inputs = {
    code: codeField(),
    name: textInput({ placeholder: 'Your full name', attributes: { autocomplete: 'name', spellcheck: 'false' } }),
    password: passwordField('new-password'),
  };
  const error = errorBox(sheet);
  // Kept in a variable because the link "Send a new code" runs its action through this same
  // button, with its own busy words.
  const create = primary('Create account', submit, {
    busyLabel: 'Creating your account…',
    fields: Object.values(inputs),
  });
  const detailsStep = step(
    heading('Check your email', sentTo),
    inputs.code,
    field('Name', inputs.name),
    field('Password', inputs.password, { hint: 'At least 10 characters — not your email address.' }),
    error,
    create,
    links(
      linkButton('‹ Back', () => toEmailStep(null)),
      linkButton('Send a new code', () => runAction(create, sendNewCode, SENDING)),
    ),
  );

  // Null clears an earlier refusal; a sentence is shown above the button of the first step, with
  // the caret in the address.
  function toEmailStep(why: string | null): void {
    emailError.show(why);
    sheet.show(emailStep, email);
  }

  /** Answers whether a code went out. */
  async function sendCode(box: ErrorBox): Promise<boolean> {
    // Reads the input of the first step even when called from the second, so a resend goes to the
    // address still standing there.
    const address = email.value.trim();
    const problem = emailProblem(address);
    if (problem) {
      complain(box, problem, email);
      return false;
    }
    box.show(null);
    const answer = await orRefusal(bridge.signupStart(address), NO_INTERNET);
    if (!answer.ok) {
      box.show(answer.error);
      return false;
    }
    sent = { challenge: answer.challenge, email: address };
    sentTo.textContent = `We sent a 6-digit code to ${answer.maskedDestination || address}. It lasts 10 minutes. If this email already has a Tolvik account, the email says so — sign in instead.`;
    return true;
  }

  async function sendFirstCode(): Promise<void> {
    if (!(await sendCode(emailError))) return;
    // A code typed for an earlier challenge does not belong to the new one. Name and password
    // stay, so someone who went back to correct the address need not type them again.
    inputs.code.value = '';
    error.show(null);
    sheet.show(detailsStep, inputs.code);
  }

  async function sendNewCode(): Promise<void> {
    if (await sendCode(error)) error.confirm(NEW_CODE_SENT);
  }

  async function submit(): Promise<void> {
    // Only the name is trimmed. Spaces in a password may be meant, so it is checked and sent
    // exactly as typed.
    const typed = { code: inputs.code.value, name: inputs.name.value.trim(), password: inputs.password.value };
    // Checked against the address that the code went to, not against whatever the email input
    // holds now.
    const problem = signUpProblem(typed, sent.email);
    if (problem) return complain(error, problem.error, inputs[problem.field]);
    error.show(null);
    const answer = await orRefusal(
      bridge.signupVerify(sent.challenge, typed.code, typed.name, typed.password),
      NO_INTERNET,
    );
    // The sheet may have finished during the wait. Its show would then do nothing, but welcome
    // sets the new-account flag before it shows anything, so this has to stop first.
    if (sheet.signal.aborted) return;
    if (answer.ok) return welcome(sheet, sent.email, answer);
    // Comes before the question of which field is to blame: a restart leaves this step, so its
    // reason must appear on the first one.
    if ('restart' in answer && answer.restart) return toEmailStep(answer.error);
    // Only a blamed name or password gets the caret. A refusal without a field, or with another
    // one, points to the code.
    const blamed = 'field' in answer ? answer.field : null;
    complain(error, answer.error, blamed === 'name' || blamed === 'password' ? inputs[blamed] : inputs.code);
  }

  return (address) => {
    email.value = address;
    toEmailStep(null);
  };
}

function welcome(sheet: SignInSheet, email: string, verified: SignedIn): void {
  // Set as soon as the account exists, not when Continue is pressed. The sheet itself finishes
  // only on Continue, with the session that the verification answered.
  welcomedNewAccount = true;
  const goOn = primary('Continue', () => sheet.finish({ outcome: 'signed-in', verified }));
  const welcomeStep = step(
    iconTile(Check, { tone: 'ok', size: 40 }),
    heading(
      'Welcome — you’re in',
      'Your Tolvik account is ready. To see your company here, ask a manager of your company to invite ',
      strong(email),
      ' — or open a company account. Your companies appear here by themselves once you are in one.',
    ),
    goOn,
    links(browserLink('Open a company account', OPEN_ACCOUNT_URL)),
  );
  sheet.show(welcomeStep, goOn);
}
