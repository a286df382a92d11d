/** What the compiler has scripts with JSX import for their elements. */
export const elementsModule = 'react/jsx-runtime';

/**
 * Makes elements where neither a kernel nor the project has React, as for a case that only takes its sizes from the file of a
 * circuit. React draws them, too.
 */
export const plainElements = `
  const makeElement = (type, props, key = null) =>
    ({ $$typeof: Symbol.for('react.transitional.element'), type, key, ref: null, props });
  export const Fragment = Symbol.for('react.fragment');
  export { makeElement as jsx, makeElement as jsxs };
`;
