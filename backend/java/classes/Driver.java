// What the Java side does once, when the machine has been started or joined.
package com.dorv.java_client.core.common;

import java.util.logging.Level;
import java.util.logging.Logger;

public final class Driver {
  // Kept, because the logging package forgets a logger that nobody holds.
  private static final Logger LOG = Logger.getLogger("com.dorv");

  // Our classes log warnings and errors, unless the application has chosen otherwise.
  public static void InitializeLog4J() {
    if (LOG.getLevel() == null) LOG.setLevel(Level.WARNING);
  }
}
