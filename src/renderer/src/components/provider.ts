const COLOURS: Readonly<Record<string, string>> = {
  claude: 'var(--claude)',
  gemini: 'var(--gemini)',
  cursor: 'var(--cursor)',
  openrouter: 'var(--openrouter)',
}

export function providerColour(provider: string): string {
  return COLOURS[provider] ?? 'var(--codex)'
}
