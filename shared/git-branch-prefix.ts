/** Returns the error in a prefix for branch names; null when it is valid. */
export function validateGitBranchPrefix(text: string): string | null {
  // The checks ignore outer spaces, so a caller has to trim the text too before using it. An empty
  // prefix is valid.
  const prefix = text.trim()
  const parts = prefix.split('/')
  // The first broken rule supplies the message, so order matters: "-a b" is told about its
  // characters, not about its start.
  const rules: [boolean, string][] = [
    [[...prefix].length > 40, 'Keep the prefix to 40 characters or fewer'],
    [/[^A-Za-z0-9._/-]/.test(prefix), 'Use only letters, digits, `.`, `_`, `/` and `-`'],
    [/^[/.-]/.test(prefix), "The prefix can't start with `/`, `-` or `.`"],
    [/\.\.|\/\/|@\{/.test(prefix), "The prefix can't contain `..`, `//` or `@{`"],
    [
      parts.some(part => part.startsWith('.') || part.endsWith('.lock')),
      'No part of the prefix can start with `.` or end in `.lock`',
    ],
    [
      prefix.toLowerCase().startsWith('velmora/'),
      "`velmora/` is kept for the app's own branches, which it deletes with their worktree",
    ],
  ]
  return rules.find(([broken]) => broken)?.[1] ?? null
}
