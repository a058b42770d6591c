/** One argument of a desktop entry's command line. Some tools take the first one as it stands, quotes and all. */
export function quoteDesktopArgument(argument: string): string {
  const plain = argument.replaceAll('%', '%%')
  if (/^[\w%+,./:=@-]+$/.test(plain)) return plain
  // Escaped for the argument's quotes, and once more for the line as a whole.
  return `"${plain.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`
}
