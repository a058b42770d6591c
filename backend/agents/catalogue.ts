/** An agent that the app knows without a network. */
export interface KnownAgent {
  id: string
  name: string
  description: string
  version: string
  /** The npm package, started in exactly this version. Missing for agents that the person installs. */
  npmPackage?: string
  /** The oldest version of Node.js that the package supports. */
  minNode?: number
  args: string[]
  /**
   * The agent's own sign-in command, for agents whose protocol offers none: a program of the package (by default the agent
   * itself), and its arguments for each method.
   */
  signIn?: { program?: string; args: Record<string, string[]> }
  /** The agent can be started without the skills that it finds by itself. */
  runtimeSkillsSupported?: true
  /** If this program is installed, the person uses the agent already. */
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
    // The agent asks for the method itself, so no arguments are needed.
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
