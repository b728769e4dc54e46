const SHOWN_MS = 2000;
const READING_MS_PER_LETTER = 60;
let element: HTMLElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Shows a short system message above everything else. A new message replaces the old one. */
export function showSystemToast(text: string): void {
  element ??= document.body.appendChild(document.createElement('div'));
  element.setAttribute('role', 'status');
  element.className = 'system-toast';
  element.textContent = text;
  clearTimeout(timer);
  timer = setTimeout(
    () => {
      element?.remove();
      element = null;
    },
    Math.max(SHOWN_MS, text.length * READING_MS_PER_LETTER),
  );
}
