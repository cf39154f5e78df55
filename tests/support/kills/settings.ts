import type { App } from '../app.ts'

/** The settings that a day changes, as they are stored now. */
export function readSettings({ kivo }: App): Promise<Readonly<Record<string, unknown>>> {
  return kivo(async ({ workers, openrouter, projects, mcp, remoteAccess }) => ({
    workers: await workers.get(),
    limitUsd: (await openrouter.budget()).limitUsd,
    description: (await projects.list())[0]!.settings.repoDescriptions?.['.'] ?? null,
    servers: (await mcp.list()).map(({ name, hasSecret }) => `${name} ${hasSecret}`),
    phones: (await remoteAccess.listDevices()).map(({ id }) => id),
    hasKey: (await openrouter.connection()).hasKey,
  }))
}
