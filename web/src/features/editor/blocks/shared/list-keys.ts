/** 1 for the down arrow, -1 for the up arrow, else 0. */
export const arrowStep = (key: string) => (key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0)

export const wrapAround = (index: number, count: number) => (index + count) % count
