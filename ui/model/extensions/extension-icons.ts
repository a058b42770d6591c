/** Extensions write icons as `lucide:hammer`, but the class is `i-lucide-hammer`. */
export function extensionIcon(icon: string | undefined, otherwise = 'puzzle'): string {
  return icon ? `i-${icon.replace(':', '-')}` : `i-lucide-${otherwise}`
}
