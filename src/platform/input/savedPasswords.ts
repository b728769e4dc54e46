// Browsers would reload the page when an extension submits the form.
if (typeof window !== 'undefined') window.addEventListener('submit', (event) => event.preventDefault());

/**
 * Call this after a successful sign-in, while the password field is still on the page. Firefox offers to save a password
 * outside a form only if the page navigates then. Other browsers notice that the field disappears.
 */
export function offerToSavePassword(): void {
  // Password managers such as KeePassXC offer it only when a form is submitted.
  document.querySelector<HTMLInputElement>('input[autocomplete$="-password"]')?.form?.requestSubmit();
  history.replaceState(history.state, '');
}
