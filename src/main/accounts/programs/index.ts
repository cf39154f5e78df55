import type { SubscriptionProvider } from '../../../shared/types.ts'
import { antigravityAccounts } from './antigravity.ts'
import { claudeAccountInfo, claudeDefaultDir, deleteClaudeKeychainEntry } from './claudeLogin.ts'
import { fetchClaude } from './claudeUsage.ts'
import { codexAccountInfo, codexDefaultHome } from './codexLogin.ts'
import { fetchCodex } from './codexUsage.ts'
import { cursorAccounts } from './cursor.ts'
import type { ProgramAccounts } from './program.ts'

export const PROGRAM_ACCOUNTS: Readonly<Record<SubscriptionProvider, ProgramAccounts>> = {
  claude: {
    login: ['auth', 'login', '--claudeai'],
    logout: ['auth', 'logout'],
    info: (folder) => claudeAccountInfo(folder),
    usage: () => fetchClaude(),
    configuration: () => ({ folder: claudeDefaultDir(), files: ['settings.json', 'CLAUDE.md'] }),
    forget: deleteClaudeKeychainEntry,
  },
  codex: {
    login: ['login'],
    logout: ['logout'],
    info: codexAccountInfo,
    usage: () => fetchCodex(),
    configuration: () => ({ folder: codexDefaultHome(), files: ['config.toml', 'AGENTS.md'] }),
  },
  gemini: antigravityAccounts,
  cursor: cursorAccounts,
}
