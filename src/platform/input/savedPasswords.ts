/**
 * Call this after a successful sign-in, while the password field is still on the page. Firefox offers to save a password
 * outside a form only if the page navigates then. Other browsers notice that the field disappears.
 */
export const offerToSavePassword = (): void => history.replaceState(history.state, '');
