/** "1 record", "3 records". Only for nouns whose plural adds an "s". */
export const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`
