/** True for the second press of a double click. By then, something else may stand where the first one was. */
export const isSecondPress = ({ detail }: Pick<UIEvent, 'detail'>): boolean => detail > 1
