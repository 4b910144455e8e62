/** The two forms of the sign-in sheet. */
import { KeyRound } from 'lucide';
import type { SignInOptions } from '#core/sign-in/methods';
import { button, linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { field } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { strong } from '#pages/kit/text';
import { FORGOT_URL, LOST_ACCESS_URL, PRIVACY_URL, SERVICE_NAME } from '#shared/addresses';
import { SERVICE_UNREACHABLE } from '#shared/errors';
import { capitalize } from '#shared/text';
import { emailField, passwordField, selectAll } from '../controls';
import { providerButtons } from './methods/provider';
import { attachQrCard } from './methods/qr';
import { signUpSteps } from './methods/sign-up';
import { type FirstStep, passkeyWay } from './passkey';
import { passwordSignIn } from './password';
import {
  browserLink,
  complain,
  errorBox,
  heading,
  links,
  note,
  offlineLink,
  orDivider,
  primary,
  reasonBanner,
  type SignInSheet,
  step,
} from './steps';
import { emailProblem, staysSignedIn, thisMachine } from './words';

const SIGNING_IN = 'Signing in…';

/**
 * E-mail and password on one page. The service may have been out of reach, so `askAgain` looks for its other ways, and
 * answers whether there are any.
 */
export function buildLegacy(sheet: SignInSheet, askAgain: () => Promise<boolean>): void {
  const email = emailField('username', sheet.options.email);
  const password = passwordField('current-password');
  // `form` is handed to the password sign-in and the passkey block alike, so both report their
  // errors in the same box and start from the same step.
  const form = { step: step(), error: errorBox(sheet), email, password };
  const { startPassword } = passwordSignIn(sheet, form);
  // Clears the old error first. The complaint then points at the first field that is missing: the
  // e-mail when there is no address, else the password.
  const submit = () => {
    form.error.show(null);
    const address = email.value.trim();
    if (address && password.value) return startPassword(address);
    return complain(form.error, 'Enter your email and password.', address ? password : email);
  };
  // Both forms start their e-mail field from `sheet.options.email`, so the typed address is stored
  // before asking and survives if another form takes over. Only the answer false brings up an
  // error here.
  const lookAgain = async () => {
    form.error.show(null);
    sheet.options.email = email.value.trim();
    if (!(await askAgain())) form.error.show(SERVICE_UNREACHABLE);
  };
  fill(
    form.step,
    reasonBanner(sheet),
    heading(
      'Sign in to Tolvik',
      `Use your ${SERVICE_NAME} account — the same email and password. There is nothing else to type: your companies come with it.`,
    ),
    field('Email', email),
    field('Password', password, { hint: staysSignedIn('this Mac') }),
    form.error,
    primary('Continue', submit, { busyLabel: SIGNING_IN, fields: [email, password] }),
    passkeyBlock(sheet, form),
    links(
      browserLink('Forgot password?', FORGOT_URL),
      linkButton('Other ways to sign in', lookAgain),
      offlineLink(sheet),
    ),
    note('This Mac becomes one of your devices.'),
  );
  fill(sheet.foot, `After you sign in, this Mac sets up your companies from ${SERVICE_NAME} — nothing else to type.`);
  // With a known address the focus goes straight to the password.
  sheet.show(form.step, email.value ? password : email);
}

/**
 * The passkey button with its divider and a line for explanations. `passkeyWay` gets all the parts
 * and returns the action for the press; it can also hide the whole block through `setShown`.
 */
function passkeyBlock(sheet: SignInSheet, from: FirstStep): HTMLElement {
  const control = button('Sign in with a passkey', {
    size: 'large',
    icon: KeyRound,
    busyLabel: 'Waiting for your passkey…',
    // `press` comes from `passkeyWay`, which itself needs this button. The arrow looks it up at
    // the click and so breaks the circle.
    onClick: () => press(),
    attributes: { class: 'tca-wide' },
  });
  const why = note();
  const block = stack({ gap: 4 }, orDivider('or'), control, why);
  const setShown = (shown: boolean) => block.toggleAttribute('hidden', !shown);
  // `ways` is null because this form is built without any list of ways from the service.
  const press = passkeyWay(sheet, from, { control, note: why, ways: null, setShown });
  return block;
}

/** The e-mail first, with every other way in that the network service offers. */
export function buildV2(sheet: SignInSheet, ways: SignInOptions): void {
  const email = emailField('username', sheet.options.email);
  const first = { step: step(), error: errorBox(sheet), email };
  // Goes back to the first step. Called without an address it keeps what is in the field; sign-up
  // can hand over another one. The field is selected after the step is shown, so that typing
  // replaces the address.
  const toEmail = (address = email.value) => {
    email.value = address;
    sheet.show(first.step);
    selectAll(email);
  };
  // The extra arrow drops whatever a click passes along, which `toEmail` would otherwise take for
  // an address.
  const password = passwordStep(sheet, () => toEmail());
  const toSignUp = signUpSteps(sheet, toEmail);
  const submit = () => {
    const address = email.value.trim();
    const problem = emailProblem(address);
    // An address with a problem never reaches the password step; the message stays beside the
    // field it is about.
    if (problem) return complain(first.error, problem, email);
    first.error.show(null);
    return password.askFor(address);
  };
  // The typed address goes along to sign-up, unchecked, and is read at the click.
  const signUpLink = linkButton('Create account', () => toSignUp(email.value.trim()));
  fill(
    first.step,
    reasonBanner(sheet),
    heading('Welcome back', `Sign in with your ${SERVICE_NAME} account — your companies come with it.`),
    stack({ gap: 2 }, field('Email', email), links(browserLink('Lost access to my email', LOST_ACCESS_URL))),
    first.error,
    primary('Continue', submit, { fields: [email] }),
    otherWays(sheet, first, ways),
    ways.signup && note('Don’t have an account?', ' ', signUpLink),
    offlineLink(sheet),
  );
  fill(sheet.foot, el('span', {}, 'English (UK)'), '·', browserLink('Privacy Policy', PRIVACY_URL));
  // Attached before the first step is shown below, so that the card's listener hears of that step.
  // The password steps are listed as well, which keeps the code beside them; sign-up is not
  // listed.
  if (ways.qr) attachQrCard(sheet, [first.step, ...password.steps]);
  toEmail();
}

/**
 * The second page, for an address that was already entered. It returns its steps, including the
 * one for a code, so that the caller can tell which steps belong to signing in.
 */
function passwordStep(sheet: SignInSheet, onChange: () => void): { steps: HTMLElement[]; askFor(email: string): void } {
  // Holds the address for display and for sending: `askFor` writes it and `submit` reads it back,
  // so the page signs in the very address it shows.
  const who = strong();
  const password = passwordField('current-password');
  const form = { step: step(), error: errorBox(sheet), password };
  const { codeStep, startPassword } = passwordSignIn(sheet, form);
  const submit = () => {
    form.error.show(null);
    return password.value ? startPassword(who.textContent) : complain(form.error, 'Enter your password.', password);
  };
  fill(
    form.step,
    heading('Enter your password', who, ' · ', linkButton('Change', onChange)),
    field('Password', password, { hint: staysSignedIn(thisMachine()) }),
    form.error,
    primary('Sign in', submit, { busyLabel: SIGNING_IN, fields: [password] }),
    links(browserLink('Forgot password?', FORGOT_URL)),
    note(`${capitalize(thisMachine())} becomes one of your devices.`),
  );
  return {
    steps: [form.step, codeStep],
    // The address is set and the old error cleared before the step is shown, so nothing from an
    // earlier try is seen with the new address.
    askFor(email) {
      who.textContent = email;
      form.error.show(null);
      sheet.show(form.step, password);
    },
  };
}

/**
 * Passkey and provider buttons in one group. They share `from`, so each way reports in the error
 * box of the first step.
 */
function otherWays(sheet: SignInSheet, from: FirstStep, ways: SignInOptions): HTMLElement {
  const control = button('Passkey', { size: 'large', icon: KeyRound, onClick: () => press() });
  const providers = providerButtons(sheet, from, ways);
  const group = el(
    'div',
    { class: 'tcs-ways', role: 'group', 'aria-label': 'Other ways to sign in' },
    control,
    providers,
  );
  const why = note();
  const block = stack({ gap: 4 }, orDivider('or continue with'), group, why);
  // The passkey button can go without the rest. With Google offered and no passkey, the divider
  // and the Google button stay; with neither, the whole block is hidden, so that no divider stands
  // over an empty group.
  const setShown = (shown: boolean) => {
    control.hidden = !shown;
    block.hidden = !shown && providers.length === 0;
  };
  const press = passkeyWay(sheet, from, { control, note: why, ways, setShown });
  return block;
}
