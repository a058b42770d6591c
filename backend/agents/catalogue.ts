/** An agent that the program knows before it ever was online. */
export interface KnownAgent {
  id: string
  name: string
  description: string
  version: string
  /** Its package, run at exactly this version; absent for agents that the person installs. */
  npmPackage?: string
  /** The oldest Node.js that its package runs on. */
  minNode?: number
  args: string[]
  /**
   * How its own program signs the person in, where the protocol has no word for it: a program of the package, if it isn't
   * the agent itself, and its arguments by method.
   */
  signIn?: { program?: string; args: Record<string, string[]> }
  /** It can be kept from loading skills that it finds by itself. */
  runtimeSkillsSupported?: true
  /** The program by which we see that the person uses the agent already. */
  command: string
}

export const KNOWN_AGENTS: readonly KnownAgent[] = [
  {
    id: 'claude-acp',
    name: 'Claude Code',
    description: "Anthropic's coding agent",
    version: '0.101.0',
    npmPackage: '@agentclientprotocol/claude-agent-acp',
    minNode: 22,
    args: [],
    runtimeSkillsSupported: true,
    command: 'claude',
  },
  {
    id: 'codex-acp',
    name: 'Codex',
    description: "OpenAI's coding agent",
    version: '2.13.0',
    npmPackage: '@agentclientprotocol/codex-acp',
    args: [],
    signIn: {
      program: 'codex',
      args: {
        'chat-gpt': ['login'],
        'chat-gpt-device-code': ['login', '--device-auth'],
        'api-key': ['login', '--with-api-key'],
      },
    },
    command: 'codex',
  },
  {
    id: 'gemini',
    name: 'Gemini CLI',
    description: "Google's coding agent",
    version: '0.61.0',
    npmPackage: '@google/gemini-cli',
    args: ['--acp'],
    // It asks for the way to sign in by itself.
    signIn: { args: { 'oauth-personal': [], 'gemini-api-key': [], 'vertex-ai': [] } },
    command: 'gemini',
  },
  {
    id: 'github-copilot-cli',
    name: 'GitHub Copilot',
    description: "GitHub's coding agent",
    version: '1.0.102',
    npmPackage: '@github/copilot',
    args: ['--acp'],
    command: 'copilot',
  },
  {
    id: 'omp',
    name: 'Oh My Pi',
    description: 'An open coding agent for the terminal',
    version: '18.3.4',
    args: ['acp'],
    command: 'omp',
  },
]
