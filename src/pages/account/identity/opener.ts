/** How any screen asks the person to sign in, without knowing what follows a sign-in. */

type SignInOpener = (email?: string, message?: string) => Promise<void>;

let opener: SignInOpener | null = null;

export function setSignInOpener(next: SignInOpener): void {
  opener = next;
}

export async function openSignIn(email?: string, message?: string): Promise<void> {
  await opener?.(email, message);
}
