/** An agent program that Orvo knows without asking a network. */
export interface KnownAgent {
  id: string
  name: string
  description: string
  version: string
  /**
   * The npm package that contains the agent. It is started in exactly this version. Missing if the person has to install the
   * agent.
   */
  npmPackage?: string
  /** The oldest version of Node.js that can run the package. */
  minNode?: number
  args: string[]
  /**
   * How to sign in, for agents whose protocol has no way to do so. Names a program of the package (by default the agent itself),
   * and its arguments for each method.
   */
  signIn?: { program?: string; args: Record<string, string[]> }
  /** True if the agent can be started without the skills that it finds by itself. */
  runtimeSkillsSupported?: true
  /** Program by which Orvo sees that the person uses the agent already: it is installed then. */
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
    // This agent asks which method to use, so it needs no arguments.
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
