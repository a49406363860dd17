// Not built yet: what runs beside the page in the phone shell. On the web it does nothing.
export {};
