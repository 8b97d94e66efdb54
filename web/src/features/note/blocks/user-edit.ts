/** Transaction meta: true marks the doctor's own edit, which is saved even when the editor has no focus. */
export const userEdit = 'userEdit'
