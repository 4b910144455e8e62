/** What a new account is asked for. The page checks it as it is typed, and the core again before it is sent. */

const PASSWORD_MIN = 10;

interface SignUpForm {
  /** From the e-mail. */
  code: string;
  name: string;
  password: string;
}

export type SignUpField = keyof SignUpForm;

export function signUpProblem(
  { code, name, password }: SignUpForm,
  email: string,
): { field: SignUpField; error: string } | null {
  if (!/^\d{6}$/.test(code.replace(/\s/g, '')))
    return { field: 'code', error: 'Enter the 6-digit code from the email.' };
  if (!name.trim()) return { field: 'name', error: 'Enter your name.' };
  if (password.length < PASSWORD_MIN)
    return { field: 'password', error: `Your password needs at least ${PASSWORD_MIN} characters.` };
  if (password.trim().toLowerCase() !== email.toLowerCase()) return null;
  return { field: 'password', error: 'Your password can’t be your email address.' };
}
