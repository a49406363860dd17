/**
 * Runs before each file of browser tests. Beside each other they take the focus from one another's
 * window, and the page puts much to rest then. A test that is about it sends these events itself.
 */
for (const type of ["blur", "focus"])
  window.addEventListener(
    type,
    (event) => {
      if (event.isTrusted && event.target === window) event.stopImmediatePropagation();
    },
    { capture: true },
  );
