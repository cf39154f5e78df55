/** Random numbers that are the same for the same seed. */
export interface Dice {
  readonly below: (limit: number) => number
  readonly chance: (percent: number) => boolean
}

export function dice(seed: number): Dice {
  let state = seed * 2654435761 + 1
  const below = (limit: number): number => {
    state = (Math.imul(state ^ (state >>> 15), 2246822519) + 374761393) | 0
    return ((state ^ (state >>> 13)) >>> 0) % limit
  }
  return { below, chance: (percent) => below(100) < percent }
}
