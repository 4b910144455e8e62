/** How any screen asks the person to sign in, without knowing what follows a sign-in. */

type SignInOpener = (email?: string, message?: string) => unknown;

let opener: SignInOpener | null = null;

export function setSignInOpener(next: SignInOpener): void {
  opener = next;
}

export function openSignIn(email?: string, message?: string): void {
  opener?.(email, message);
}
