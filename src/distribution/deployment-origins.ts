/** Every origin that the product talks to or is served from, by its role. No path, no trailing slash. */
export interface DeploymentOrigins {
  /** The product website, which serves the pages. */
  productWeb: string;
  /** The maker's own website, which served earlier releases and their room covers. */
  makerWeb: string;
  /** Public receivers of share links. */
  cnShare: string;
  globalShare: string;

  cnDevelopmentApi: string;
  cnTestApi: string;
  /** Regional origins are listed for records and checks; production requests go to the production ones. */
  cnRegionalApi: string;
  cnProductionApi: string;
  cnPreviewApi: string;
  globalTestApi: string;
  globalRegionalApi: string;
  globalProductionApi: string;

  /** Character models, portraits and compute bakes. */
  cnModelStore: string;
  globalModelStore: string;
  /** Pictures that people uploaded, such as covers. */
  cnUploadStore: string;
  /** Baked rooms. */
  cnRoomBakeStore: string;
  /** Content-addressed optional assets. */
  staticAssetStore: string;
  /** Start-up art. */
  contentService: string;
  /** Serves the web-view script of the mini-program's host. */
  miniProgramSdk: string;
  /** The public weather service: its forecasts, and its search for a city's coordinates. */
  weatherForecast: string;
  weatherPlaces: string;
  /** Where the phone shell serves the app's own pages. */
  nativeApp: string;
}

/** The scheme that is the phone shell's alone. */
export const SHELL_SCHEME = "tolvane:";

declare const __DEPLOYMENT_ORIGINS__: Partial<DeploymentOrigins> | undefined;

/**
 * Reserved names that lead nowhere: a build without settings of its own reaches no one's servers but
 * the public weather service's, which any page may ask.
 */
const reserved: DeploymentOrigins = {
  productWeb: "https://www.tolvane.example",
  makerWeb: "https://www.halvorn.example",
  cnShare: "https://share.cn.tolvane.example",
  globalShare: "https://share.global.tolvane.example",
  cnDevelopmentApi: "https://api-dev.cn.tolvane.example",
  cnTestApi: "https://api-test.cn.tolvane.example",
  cnRegionalApi: "https://region.cn.tolvane.example",
  cnProductionApi: "https://api.cn.tolvane.example",
  cnPreviewApi: "https://api-preview.cn.tolvane.example",
  globalTestApi: "https://api-test.global.tolvane.example",
  globalRegionalApi: "https://region.global.tolvane.example",
  globalProductionApi: "https://api.global.tolvane.example",
  cnModelStore: "https://models.cn.tolvane.example",
  globalModelStore: "https://models.global.tolvane.example",
  cnUploadStore: "https://uploads.cn.tolvane.example",
  cnRoomBakeStore: "https://rooms.cn.tolvane.example",
  staticAssetStore: "https://static.tolvane.example",
  contentService: "https://content.tolvane.example",
  miniProgramSdk: "https://sdk.mini-program.example",
  weatherForecast: "https://api.open-meteo.com",
  weatherPlaces: "https://geocoding-api.open-meteo.com",
  nativeApp: "https://localhost",
};

const given: Partial<DeploymentOrigins> =
  typeof __DEPLOYMENT_ORIGINS__ === "undefined" ? {} : __DEPLOYMENT_ORIGINS__;

/**
 * The origins of this build. Services and publishers are told apart by origin, so two roles never
 * share one; a build that moves one server normally moves them all.
 */
export const deploymentOrigins: Readonly<DeploymentOrigins> = Object.freeze({
  ...reserved,
  ...given,
});

/** Whether the build was told where this service is; nobody else would answer. */
export const isGiven = (role: keyof DeploymentOrigins) => role in given;

/** Whether it is a name that leads nowhere. */
export const isReserved = (origin: string) => origin.endsWith(".example");
