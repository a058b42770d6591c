/** Before all is saved: a secret that was typed and not yet applied is meant to count. */
export function applyTypedSecrets(area: HTMLElement | null): void {
  for (const form of area?.querySelectorAll<HTMLFormElement>('form[data-secret]') ?? []) form.requestSubmit()
}
