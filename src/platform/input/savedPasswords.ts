/**
 * Call this after a successful sign-in, while the password field is still on the page. Firefox offers to save a password
 * outside a form only if the page navigates then. Other browsers notice that the field disappears.
 */
export function offerToSavePassword(): void {
  // Password managers such as KeePassXC offer it only when a form is submitted.
  const form = document.querySelector<HTMLInputElement>('input[autocomplete$="-password"]')?.form;
  form?.addEventListener('submit', (event) => event.preventDefault(), { once: true });
  form?.requestSubmit();
  history.replaceState(history.state, '');
}
