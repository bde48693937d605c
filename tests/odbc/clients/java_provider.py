"""The example of a provider in Java, in a process with several data sources, threads and children."""

import io
import multiprocessing
import os
import re
import resource
import subprocess
import sys
import threading
import unittest

import pyodbc

# Else a child is refused only by its first statement, as it takes its parent's connection.
pyodbc.pooling = False

FOLDER, LIBRARIES = os.environ["FOLDER"], os.environ["LIBRARIES"]
CLASSES = f"file:{LIBRARIES}/countries_classes/"
COUNTRY = "SELECT name FROM countries WHERE code = 'CI'"


def make_data_source(name, java_class="Countries", options=""):
    folder = f"{FOLDER}/{name}"
    subprocess.run([os.environ["SOURCES"] + "/tools/make_data_source",
                    LIBRARIES + "/libodbcdriver.so", name, folder],
                   check=True, stdout=subprocess.DEVNULL)
    with open(folder + "/bremdm.ini", encoding="utf-8") as file:
        text = file.read()
    text = text.replace("[Service_0]", f"""[Service_0]
ServiceIdentification=LF6_LumenforgeSDKforJava
ServiceJVMClassPath={name}
ServiceJVMOptions={options}
ServiceIPModule={LIBRARIES}/libcountries.so""")
    text = text.replace("DataSourceIPType=LFCSV", f"""DataSourceIPType=DAMIP
DataSourceIPClass={java_class}
DataSourceIPProperties={CLASSES}""")
    with open(folder + "/bremdm.ini", "w", encoding="utf-8") as file:
        file.write(text)


def answer(name, sql=COUNTRY):
    """The only value, or the error."""
    try:
        connection = pyodbc.connect("DSN=" + name)
    except pyodbc.Error as error:
        return str(error)
    value = connection.execute(sql).fetchval()
    connection.close()
    return value


def threads_in_java():
    listed = subprocess.run(["jcmd", str(os.getpid()), "Thread.print"], check=True,
                            capture_output=True, text=True).stdout
    return len(re.findall('^"Thread-', listed, re.MULTILINE))


class JavaProvider(unittest.TestCase):
    def test_it_serves_sources_and_threads_and_not_forked_children(self):
        make_data_source("countries")
        make_data_source("others")
        make_data_source("nothing", java_class="Nothing")
        for name in ("countries", "others"):
            self.assertEqual(answer(name), "Côte d’Ivoire")
        refusal = answer("nothing")
        self.assertIn("ClassNotFoundException: Nothing", refusal)
        self.assertIn("Java was already running in this process", refusal)

        before = threads_in_java()
        answers = []
        for _ in range(5):
            threads = [threading.Thread(target=lambda: answers.append(answer("countries")))
                       for _ in range(8)]
            for thread in threads:
                thread.start()
            for thread in threads:
                thread.join()
        self.assertEqual(answers, ["Côte d’Ivoire"] * 40)
        self.assertEqual(threads_in_java(), before)

        with multiprocessing.get_context("fork").Pool(2) as children:
            for refusal in children.map(answer, ["countries", "others"] * 2):
                self.assertIn("forked after Java had started", refusal)
            self.assertEqual(children.apply(answer, ("test", "SELECT 6 * 7")), 42)
        self.assertEqual(answer("others"), "Côte d’Ivoire")

    def test_too_little_memory_for_java_is_an_error(self):
        make_data_source("limited")
        program = ("import java_provider as it\n"
                   "print(it.answer('limited'), it.answer('test', 'SELECT 6 * 7'))")
        limit = 4_000_000 * 1024
        output = subprocess.run(
            [sys.executable, "-c", program], check=True, capture_output=True, text=True,
            env=os.environ | {"PYTHONPATH": os.path.dirname(__file__)},
            preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_AS, (limit, limit))).stdout
        self.assertRegex(output, "(?s)JNI_CreateJavaVM: .* 42\n$")


if __name__ == "__main__":
    report = io.StringIO()
    runner = unittest.TextTestRunner(report)
    if not unittest.main(exit=False, testRunner=runner).result.wasSuccessful():
        sys.exit(report.getvalue())
