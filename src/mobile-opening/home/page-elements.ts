/** The elements of `home.html` that the home screen works with. */
export function findPageElements(page: Document = document) {
  const find = <E extends HTMLElement = HTMLElement>(selector: string): E => {
    const element = page.querySelector<E>(selector);
    if (!element) throw new Error(`The opening page lacks ${selector}`);
    return element;
  };
  return {
    phone: find(".phone"),
    space: find(".space"),
    viewport: find("#viewport"),
    loading: find("#loading"),
    retryRoom: find<HTMLButtonElement>("#retryRoom"),
    homeTop: find(".home-top"),
    caption: find(".home-top .room-caption"),
    authorProfile: find<HTMLButtonElement>(".author-profile"),
    ambientRail: find(".scene-ambient-rail"),
    timeBoard: find(".scene-time-board"),
    timeNow: find<HTMLButtonElement>(".scene-time-now"),
    musicToggle: find<HTMLButtonElement>("#musicToggle"),
    timePanel: find("#timePanel"),
    timeSlider: find<HTMLInputElement>("#timeSlider"),
    timeButtons: [...page.querySelectorAll<HTMLButtonElement>("#timePanel [data-time]")],
    lightingHint: find("#lightingHint"),
    retryLighting: find<HTMLButtonElement>("#retryLighting"),
    roomNavigation: find("#roomNavigation"),
    next: find<HTMLButtonElement>("#next"),
    nextDesktop: find<HTMLButtonElement>("#nextDesktop"),
    prevDesktop: find<HTMLButtonElement>("#prevDesktop"),
    save: find<HTMLButtonElement>("#save"),
    favoriteCount: find("#favoriteCount"),
    roomCapture: find<HTMLButtonElement>("#roomCapture"),
    roomShare: find<HTMLButtonElement>("#roomShare"),
    homeNav: find<HTMLButtonElement>("#homeNav"),
    createNav: find<HTMLButtonElement>("#createNav"),
    mineNav: find<HTMLButtonElement>("#mineNav"),
    plazaFeedback: find<HTMLButtonElement>("#plazaFeedback"),
    lightingStatus: find(".lighting-status"),
    downloads: find(".room-downloads"),
    toast: find("#toast"),
    dialog: find<HTMLDialogElement>("#dialog"),
    dialogContent: find("#dialogContent"),
    closeDialog: find<HTMLButtonElement>("#closeDialog"),
    commentsDialog: find<HTMLDialogElement>("#commentsDialog"),
    commentsToggle: find<HTMLButtonElement>("#commentsToggle"),
  };
}

export type PageElements = ReturnType<typeof findPageElements>;
