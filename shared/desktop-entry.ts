/**
 * Quotes an argument of a desktop entry's command line, but only if needed, because some tools don't remove quotes from the first
 * one.
 */
export function quoteDesktopArgument(argument: string): string {
  const plain = argument.replaceAll('%', '%%')
  if (/^[\w%+,./:=@-]+$/.test(plain)) return plain
  // Special characters are escaped twice: for the argument's quotes, and for the whole line.
  return `"${plain.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`
}
