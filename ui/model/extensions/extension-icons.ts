/** As the kit names icons; extensions name theirs as `lucide:hammer`. */
export function extensionIcon(icon: string | undefined, otherwise = 'puzzle'): string {
  return icon ? `i-${icon.replace(':', '-')}` : `i-lucide-${otherwise}`
}
